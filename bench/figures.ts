export interface Figure {
  what: string
  value: number
  /** The floor has the same; empty for a count. */
  unit: string
  floor?: { what: string; value: number }
  /** The highest value that is good: of the ratio to the floor, of the difference from it, or of the value itself. */
  goal: { at: number; of: "ratio" | "difference" | "value" }
}

const sorted = (values: number[]) => [...values].sort((a, b) => a - b)
export const percentile = (values: number[], part: number) =>
  sorted(values)[Math.min(values.length - 1, Math.floor(values.length * part))] ?? 0
export const median = (values: number[]) => percentile(values, 0.5)

function judged({ value, floor, goal }: Figure): number {
  if (goal.of === "ratio") return value / floor!.value
  return goal.of === "difference" ? value - floor!.value : value
}

export const holds = (figure: Figure) => judged(figure) <= figure.goal.at

const short = (value: number) => String(Math.abs(value) < 10 ? Math.round(value * 100) / 100 : Math.round(value))

function cells(figure: Figure): string[] {
  const { what, value, unit, floor, goal } = figure
  const found = judged(figure)
  const shown = { ratio: `${short(found)} ×`, difference: `${short(found)} ${unit} more`, value: "" }[goal.of]
  const wanted = {
    ratio: `≤ ${goal.at} ×`,
    difference: `≤ ${goal.at} ${unit} more`,
    value: `≤ ${goal.at} ${unit}`.trim(),
  }
  return [
    what,
    `${short(value)} ${unit}`.trim(),
    floor ? `${short(floor.value)} ${unit}: ${floor.what}` : "",
    shown,
    wanted[goal.of],
    holds(figure) ? "yes" : "**no**",
  ]
}

/** A table that reads well in a terminal and in a page. */
export function tableOf(figures: Figure[]): string {
  const rows = [["what", "measured", "floor in the same run", "against it", "goal", "holds"], ...figures.map(cells)]
  const widths = rows[0]!.map((_, column) => Math.max(...rows.map((row) => row[column]!.length)))
  const line = (row: string[]) => `| ${row.map((cell, column) => cell.padEnd(widths[column]!)).join(" | ")} |`
  return [line(rows[0]!), line(widths.map((width) => "-".repeat(width))), ...rows.slice(1).map(line)].join("\n")
}
