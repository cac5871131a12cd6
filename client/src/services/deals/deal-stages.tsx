import { IconBtn } from "@/core/ui/kit.ts"
import { SumInput } from "@/wallet/shared/sum-field.tsx"
import css from "./deal-create.module.css"
import { AMOUNT_DIGITS } from "./deal-status.ts"

export interface Stage {
  title: string
  amount: string
}

const LEAST = 2
const MOST = 10
const stageNamed = (number: number): Stage => ({ title: `Этап ${number}`, amount: "" })
export const FIRST_STAGES = [stageNamed(1), stageNamed(2)]

interface Props {
  stages: Stage[]
  onChange: (stages: Stage[]) => void
}

export function DealStages({ stages, onChange }: Props) {
  const change = (at: number, next: Partial<Stage>) =>
    onChange(stages.map((stage, index) => (index === at ? { ...stage, ...next } : stage)))
  return (
    <>
      {stages.map((stage, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a stage is known by its place
        <div key={index} className={css.stage}>
          <input
            className="input"
            value={stage.title}
            maxLength={120}
            placeholder={`Этап ${index + 1}`}
            aria-label={`Название этапа ${index + 1}`}
            onChange={({ target }) => change(index, { title: target.value })}
          />
          <SumInput
            digits={AMOUNT_DIGITS}
            value={stage.amount}
            placeholder="VLM"
            aria-label={`Сумма этапа ${index + 1}`}
            onChange={(amount) => change(index, { amount })}
          />
          {stages.length > LEAST && (
            <IconBtn
              name="close"
              size={18}
              title={`Убрать этап ${index + 1}`}
              onClick={() => onChange(stages.filter((other) => other !== stage))}
            />
          )}
        </div>
      ))}
      {stages.length < MOST && (
        <button
          type="button"
          className="btn ghost sm"
          onClick={() => onChange([...stages, stageNamed(stages.length + 1)])}
        >
          Добавить этап
        </button>
      )}
    </>
  )
}
