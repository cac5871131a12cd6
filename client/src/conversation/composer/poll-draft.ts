export const QUESTION_MAX = 300
export const OPTION_MAX = 100
export const OPTIONS_MAX = 10

/** A poll as it is being written. */
export interface PollForm {
  question: string
  /** The fields, empty ones too. */
  options: string[]
  anon: boolean
  multi: boolean
  quiz: boolean
  /** Field with the right answer. */
  correct: number
}

export const EMPTY_POLL: PollForm = {
  question: "",
  options: ["", ""],
  anon: true,
  multi: false,
  quiz: false,
  correct: 0,
}

export const filledOptions = (options: string[]) => options.map((text) => text.trim()).filter(Boolean)

/** The last field is an empty one, up to the tenth. */
const withRoom = (options: string[]) =>
  options.at(-1)?.trim() && options.length < OPTIONS_MAX ? [...options, ""] : options

export const writeOption = (options: string[], field: number, text: string) =>
  withRoom(options.map((old, index) => (index === field ? text.slice(0, OPTION_MAX) : old)))

export const removeOption = (options: string[], field: number) =>
  withRoom(options.filter((_, index) => index !== field))

export interface PollToSend {
  q: string
  options: string[]
  anon: boolean
  multi: boolean
  /** Index of the right answer. */
  quiz?: number
}

/** Fails with what is still wrong with it. */
export function readPoll({ question, options: fields, anon, multi, quiz, correct }: PollForm, isChannel: boolean) {
  const options = filledOptions(fields)
  if (!question.trim()) throw new Error("Введите вопрос")
  if (options.length < 2) throw new Error("Нужно минимум два варианта")
  if (new Set(options.map((text) => text.toLowerCase())).size < options.length) {
    throw new Error("Варианты не должны повторяться")
  }
  const poll: PollToSend = {
    q: question.trim().slice(0, QUESTION_MAX),
    options,
    anon: isChannel || anon,
    multi: !quiz && multi,
  }
  if (!quiz) return poll
  const right = options.indexOf(fields[correct]?.trim() ?? "")
  if (right < 0) throw new Error("Отметьте правильный ответ")
  return { ...poll, quiz: right }
}
