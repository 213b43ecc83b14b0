// Rows of a printed table in the text of a PDF, where a long name breaks its row apart.
import { oneLine } from '#utils/text'

const MOST_LINES = 15

/**
 * The lines, with each numbered row in one of them. `cells`: what follows the name in a row, a pattern that finds its end:
 * it begins a line of its own behind a name of several lines.
 */
export function wholeRows(lines: readonly string[], cells: string): string[] {
  const row = new RegExp(`^\\d+ .+ ${cells}$`, 'i')
  const end = new RegExp(`^${cells}$`, 'i')
  const whole: string[] = []
  let last = 0
  for (let at = 0; at < lines.length; at++) {
    let line = lines[at]!
    const number = Number(/^\d+(?= |$)/.exec(line)?.[0])
    if (number === last + 1 && !row.test(line)) {
      const next = lines.slice(at + 1, at + MOST_LINES)
      const to = next.findIndex((one) => end.test(one) || row.test(one))
      if (to >= 0 && end.test(next[to]!)) {
        line = oneLine([line, ...next.slice(0, to)].join('\n')) + ` ${next[to]}`
        at += to + 1
      }
    }
    if (row.test(line)) last = number
    whole.push(line)
  }
  return whole
}
