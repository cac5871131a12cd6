/*
 * Holds the Russian wording for the fixed values of the dating contract, and small functions that
 * turn profile fields into text. The tables are typed by the contract's keys, so a new value there
 * fails the type check until it has a label here. `choicesOf` turns such a table into options for
 * a picker, taking the second text where there is a pair.
 */
import type {
  DatingGoal,
  DatingHabit,
  DatingKids,
  DatingPrefs,
  DatingProfile,
  DatingReportReason,
} from "@contract/dating.ts"
import type { Gender } from "@contract/profile.ts"
import { parseServerTime } from "@/core/base/dates.ts"

export const DATING_GOALS: Record<DatingGoal, string> = {
  relationship: "Отношения",
  chat: "Общение",
  meet: "Встречи",
  friends: "Дружба",
}

/** On a card, and as a choice in the editor. */
export const DATING_KIDS: Record<DatingKids, [card: string, option: string]> = {
  none: ["Детей нет", "Нет"],
  have: ["Есть дети", "Есть"],
  want: ["Хочу детей", "Хочу"],
  no_want: ["Не хочу детей", "Не хочу"],
}

/**
 * On a card these words say nothing without the name of the habit, which the caller has to supply.
 */
export const DATING_HABITS: Record<DatingHabit, [card: string, option: string]> = {
  no: ["нет", "Нет"],
  sometimes: ["иногда", "Иногда"],
  yes: ["да", "Да"],
}

export const DATING_GENDERS: Record<Gender, string> = { m: "Мужчина", f: "Женщина", other: "Другое" }

export const DATING_REPORT_REASONS: Record<DatingReportReason, string> = {
  spam: "Спам / реклама",
  scam: "Мошенничество, просит деньги",
  fake: "Фейк, чужие фото",
  underage: "Похоже, несовершеннолетний",
  nudity: "Откровенные фото",
  harassment: "Оскорбления",
  other: "Другое",
}

export const NO_PREFS: DatingPrefs = { gender: "any", age_min: 18, age_max: 99, scope: "city", goal: null }

/** The choices of `Segments`, in the order of the table. */
export const choicesOf = <K extends string>(table: Record<K, string | [string, string]>) =>
  Object.entries<string | [string, string]>(table).map(([key, label]) => ({
    key: key as K,
    label: typeof label === "string" ? label : label[1],
  }))

/** "Анна, 27" */
export const nameWithAge = (name: string | undefined, age: number | undefined) => [name, age].filter(Boolean).join(", ")

/**
 * Gives an empty string when no city is set, even if it is marked as temporary.
 */
export const cityText = ({ city, city_temporary }: Pick<DatingProfile, "city" | "city_temporary">) =>
  city ? city + (city_temporary ? " (сейчас)" : "") : ""

export function lastActiveText(time: string | null | undefined): string {
  const date = parseServerTime(time)
  if (!date) return ""
  const minutes = (Date.now() - date.getTime()) / 60_000
  // A time ahead of this device's clock gives negative minutes and ends here too.
  if (minutes < 10) return "онлайн недавно"
  if (minutes < 60) return `${Math.round(minutes)} мин назад`
  // The unit is picked before rounding: 89 minutes are 1.48 hours and give 1, while 36 hours fall
  // through and give 2 days.
  if (minutes < 1440) return `${Math.round(minutes / 60)} ч назад`
  return `${Math.round(minutes / 1440)} дн назад`
}
