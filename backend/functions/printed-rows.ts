// Rows of a printed table in the text of a PDF, where a long name breaks its row apart.
import { oneLine } from '#utils/text'

const MOST_LINES = 15

/**
 * The lines, with each numbered row in one of them. `cells`: what follows the name in a row, as a pattern. Behind a name of
 * several lines it begins a line of its own, or ends the name's last one.
 */
export function wholeRows(lines: readonly string[], cells: string): string[] {
  const [row, own, behind] = [`^\\d+ .+ ${cells}$`, `^${cells}$`, ` ${cells}$`].map((form) => new RegExp(form, 'i'))
  const whole: string[] = []
  let last = 0
  for (let at = 0; at < lines.length; at++) {
    let line = lines[at]!
    const number = Number(/^\d+(?= |$)/.exec(line)?.[0])
    if (number === last + 1 && !row!.test(line)) {
      const following = lines.slice(at + 1, at + MOST_LINES)
      const next = following.findIndex((one) => row!.test(one) || one === String(number + 1))
      const rest = next < 0 ? following : following.slice(0, next)
      const [end = -1] = [own!, behind!].map((form) => rest.findIndex((one) => form.test(one))).filter((to) => to >= 0)
      if (end >= 0) {
        line = `${oneLine([line, ...rest.slice(0, end)].join('\n'))} ${rest[end]}`
        at += end + 1
      }
    }
    if (row!.test(line)) last = number
    whole.push(line)
  }
  return whole
}
