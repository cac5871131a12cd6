/*
 * Builds the security part of the settings, with the rows reading one lock config that is handed
 * down. Turning the PIN, the duress PIN or a disguise on or off saves nothing here: it puts a flow
 * into the section's state, and PinSheet takes over from there. Auto-lock and the screenshot ban
 * are saved directly, and then reloadLock reads the config again. All rows but those of the PIN
 * and the screenshot ban need the PIN to be on.
 */
import { useEffect, useState } from "react"
import { HIDE_DISGUISED_APKS } from "@/core/base/config.ts"
import { isDesktop } from "@/core/base/platform.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { canBlockScreenshots, setScreenshotsAllowed } from "@/core/native/native.ts"
import { Row, Toggle, useToast } from "@/core/ui/kit.ts"
import { biometricsSupported } from "@/core/vault/biometrics.ts"
import { isDeviceKeyPinOnly } from "@/core/vault/key-store.ts"
import { getLockConfig, type LockConfig, saveLockConfig } from "@/core/vault/lock-config.ts"
import { BiometricsRow } from "./biometrics.tsx"
import { DisguisedApps } from "./disguised-apps.tsx"
import { type PinFlow, PinSheet } from "./pin-sheets.tsx"
import { type Premium, PremiumTitle } from "./premium.tsx"
import { RowSelect } from "./row-select.tsx"
import css from "./settings.module.css"
import type { LockSettings } from "./use-lock-settings.ts"

/**
 * Seconds in the background and their label. RowSelect hands back the number from the pair, not
 * the option's text, so choosing "5 мин" saves 300.
 */
const AUTO_LOCK_CHOICES = [
  [0, "Сразу"],
  [60, "1 мин"],
  [300, "5 мин"],
  [900, "15 мин"],
  [3600, "1 час"],
] as const

/**
 * Used in the row's sentence and, for the two disguises, as options too; the option for none has a
 * shorter word of its own.
 */
const DISGUISE_LABELS = { none: "Выключена", calculator: "Калькулятор", notes: "Заметки" }
const DISGUISE_CHOICES = [
  ["none", "Нет"],
  ["calculator", DISGUISE_LABELS.calculator],
  ["notes", DISGUISE_LABELS.notes],
] as const

interface Props {
  lock: LockSettings
  premium: Premium
}

export function SecuritySection({ lock, premium }: Props) {
  const { config, reloadLock } = lock
  const { enabled } = config
  // At most one PIN sheet at a time: the flow tells it what to do, and null means that none is
  // open.
  const [flow, setFlow] = useState<PinFlow | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another tab may set or take away the PIN that a sheet is about
  useEffect(() => setFlow(null), [enabled])
  // The kind verify-disguise is left out because it must also carry the disguise to set;
  // DisguiseRow hands over the whole flow instead.
  const start = (kind: Exclude<PinFlow["kind"], "verify-disguise">) => setFlow({ kind })
  // The select shows config.autoLockSec, so the new value must be stored before the config is read
  // back.
  const [setAutoLock] = useAction(async (autoLockSec: number) => {
    await saveLockConfig({ autoLockSec })
    await reloadLock()
  })

  return (
    <>
      <h2 className="section-h">Безопасность</h2>
      <div className="list">
        <Row
          icon="lock"
          title="PIN-код на вход"
          sub={enabled ? "Включён · запрашивается при открытии" : "Выключен"}
          right={<Toggle checked={enabled} onChange={(on) => start(on ? "pin" : "verify-disable")} />}
        />
        {enabled && biometricsSupported() && <BiometricsRow {...lock} />}
        {enabled && <KeysRow config={config} />}
        {canBlockScreenshots() && <ScreenshotsRow {...lock} />}
        {enabled && (
          <Row
            icon="settings"
            title="Автоблокировка"
            sub="Через сколько блокировать в фоне"
            right={
              <RowSelect
                value={config.autoLockSec}
                options={AUTO_LOCK_CHOICES}
                onChange={(seconds) => void setAutoLock(seconds)}
              />
            }
          />
        )}
        {enabled && <DuressRow config={config} premium={premium} onStart={start} />}
        {enabled && !isDesktop && <DisguiseRow lock={lock} premium={premium} onStart={setFlow} />}
      </div>
      {!isDesktop && (
        <p className="hint">
          Маскировка: калькулятор работает как обычный калькулятор; чтобы открыть мессенджер — наберите PIN и нажмите
          «=». В заметках — введите PIN в поиск и нажмите Enter. Тревожный PIN работает и там.
        </p>
      )}
      {premium.active && !isDesktop && !HIDE_DISGUISED_APKS && <DisguisedApps />}
      {flow && (
        <PinSheet
          {...lock}
          flow={flow}
          // What was saved for one sheet must not close the next.
          onClose={() => setFlow((now) => (now === flow ? null : now))}
        />
      )}
    </>
  )
}

function KeysRow({ config }: { config: LockConfig }) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change of the lock may change where the key lies
  const { data: pinOnly } = useLoad(isDeviceKeyPinOnly, [config])
  // The text for keys that are not behind the PIN yet, shown too while pinOnly is still loading.
  // The PIN-only state is tested first and wins over biometrics.
  let sub = "Запрутся PIN-кодом, как только вы его введёте"
  if (pinOnly)
    sub =
      "Заперты PIN-кодом: без него их не достать даже из памяти телефона. Забыли PIN — войдите паролем, ключи вернутся"
  else if (config.biometrics)
    sub =
      "Не заперты, пока включена биометрия: она открывает приложение без PIN. Выключите её — и ключи будет открывать только PIN"
  return <Row icon="shield" title="Ключи шифрования" sub={sub} />
}

function ScreenshotsRow({ config, reloadLock }: LockSettings) {
  // Only an explicit false is a ban; a config without the field counts as screenshots allowed.
  const banned = config.allowScreenshots === false
  const toast = useToast()
  // The toggle says "banned" while the config says "allowed", so the value is inverted on both
  // calls: on = true asks the platform for false and stores allowScreenshots: false.
  const [ban] = useAction(async (on: boolean) => {
    // The platform goes first: if it refuses, the throw comes before the save, and no ban is
    // recorded that isn't in force.
    if (!(await setScreenshotsAllowed(!on))) throw new Error("Не удалось изменить")
    await saveLockConfig({ allowScreenshots: !on })
    void reloadLock()
    toast(on ? "Скриншоты запрещены" : "Скриншоты разрешены")
  })
  return (
    <Row
      icon="image"
      title="Запрет скриншотов"
      sub={
        banned
          ? "Включён: скриншоты и запись экрана невозможны, превью в списке приложений пустое"
          : "Выключен: скриншоты и запись экрана разрешены"
      }
      right={<Toggle checked={banned} onChange={(on) => void ban(on)} />}
    />
  )
}

interface DuressProps {
  config: LockConfig
  premium: Premium
  onStart: (kind: "duress" | "verify-duress") => void
}

function DuressRow({ config: { duress }, premium, onStart }: DuressProps) {
  const toggle = (on: boolean) => {
    // Turning off goes to the PIN check whatever the state of Premium, so a subscription that has
    // run out doesn't hold the duress PIN in place.
    if (!on) onStart("verify-duress")
    else if (premium.active) onStart("duress")
    else premium.openSheet("offer")
  }
  // Later lines override earlier ones: a duress PIN that is set shows as on even when Premium is
  // no longer active.
  let sub = "Второй PIN, который стирает всё. Доступен в Premium (оплата в USDT VLM)"
  if (premium.active) sub = "Второй PIN: при вводе стирает всё и удаляет аккаунт"
  if (duress) sub = "Включён. Ввод этого PIN уничтожит все данные и аккаунт"
  return (
    <Row
      icon="warn"
      title={<PremiumTitle>Тревожный PIN</PremiumTitle>}
      sub={sub}
      right={<Toggle checked={duress} onChange={toggle} />}
    />
  )
}

interface DisguiseProps {
  lock: LockSettings
  premium: Premium
  onStart: (flow: PinFlow) => void
}

function DisguiseRow({ lock: { config, reloadLock }, premium, onStart }: DisguiseProps) {
  const disguise = config.disguise ?? "none"
  // Checks the stored config, not the one on the screen, and then picks the next step: without
  // Premium "calculator" opens the offer, while "none" goes on to the PIN check. Nothing is saved
  // here, so the select keeps showing the current disguise until the config changes.
  const [choose] = useAction(async (next: LockConfig["disguise"]) => {
    // Another tab may have switched the PIN off.
    if (!(await getLockConfig()).enabled) {
      // Refreshing before the throw lets enabled turn false on the screen, which removes this row
      // and closes an open sheet.
      await reloadLock()
      throw new Error("Сначала включите PIN-код")
    }
    if (next !== "none" && !premium.active) premium.openSheet("offer")
    else onStart({ kind: "verify-disguise", disguise: next })
  })
  // Without Premium a disguise that is on can still be taken off.
  const changeable = premium.active || disguise !== "none"
  return (
    <Row
      icon="mask"
      title={<PremiumTitle>Маскировка</PremiumTitle>}
      sub={
        changeable
          ? `Приложение выглядит как: ${DISGUISE_LABELS[disguise]}. Вход — ввести PIN внутри`
          : "Приложение-калькулятор или заметки с обычной иконкой. Доступно в Premium"
      }
      right={
        changeable ? undefined : (
          <button type="button" className="btn ghost sm" onClick={() => premium.openSheet("offer")}>
            Premium
          </button>
        )
      }
    >
      {/* At the right its long words would leave the text a narrow column. */}
      {changeable && (
        <div className={css.choice}>
          <RowSelect
            label="Маскировка"
            value={disguise}
            options={DISGUISE_CHOICES}
            onChange={(next) => void choose(next)}
          />
        </div>
      )}
    </Row>
  )
}
