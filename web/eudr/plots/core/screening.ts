// Which outlines a verdict of the deforestation screening is about. Pages and the server's screening use the same digest.
import type { Plot } from '#records/plots'
import type { ScreeningDocument, Verdict } from '#records/screening'
import { thisMoment } from '#utils/dates'

/** 53 bits are plenty: a digest is only compared with another one of the same plot. */
function digest(text: string): string {
  let [a, b] = [0xdeadbeef, 0x41c6ce57]
  for (let at = 0; at < text.length; at++) {
    const sign = text.charCodeAt(at)
    a = Math.imul(a ^ sign, 2654435761)
    b = Math.imul(b ^ sign, 1597334677)
  }
  a = Math.imul(a ^ (a >>> 16), 2246822507) ^ Math.imul(b ^ (b >>> 13), 3266489909)
  b = Math.imul(b ^ (b >>> 16), 2246822507) ^ Math.imul(a ^ (a >>> 13), 3266489909)
  return (4294967296 * (2097151 & b) + (a >>> 0)).toString(36)
}

/** The digest of each plot's outline by plot id; pieces of one lot count together. */
export function shapesOf(plots: Iterable<Pick<Plot, 'id' | 'geometry'>>): Map<string, string> {
  const outlines = new Map<string, string>()
  for (const { id, geometry } of plots)
    if (geometry) outlines.set(id, `${outlines.get(id) ?? ''}${JSON.stringify(geometry.coordinates)}`)
  return new Map([...outlines].map(([id, text]) => [id, digest(text)]))
}

/** What is stored of a screening: the verdicts, each with the outlines that it is about. `count`: of the map, also without an outline. */
export function screeningOf(
  plots: readonly Pick<Plot, 'id' | 'geometry'>[],
  risks: ReadonlyMap<string, Verdict['risk']>,
  count: number,
) {
  // Others may take their place under the same code.
  const results: NonNullable<ScreeningDocument['results']> = {}
  for (const [plot, shape] of shapesOf(plots)) {
    const risk = risks.get(plot)
    if (risk) results[plot] = { risk, shape }
  }
  const red = Object.values(results).filter(({ risk }) => risk === 'high').length
  const total = Object.keys(results).length
  const skipped = count - plots.length
  const summary = { total, red, green: total - red, skipped, checkedAt: thisMoment().toISOString() }
  return { results, summary } satisfies ScreeningDocument
}

/** Gives each plot its verdict. One that was reached for other outlines under the same code says nothing. */
export function takeVerdicts(
  plots: readonly Pick<Plot, 'id' | 'geometry' | 'whispRisk'>[],
  verdicts: Readonly<Record<string, Verdict>> = {},
) {
  const shapes = plots.some(({ id }) => Object.hasOwn(verdicts, id)) ? shapesOf(plots) : undefined
  for (const plot of plots) {
    const verdict = Object.hasOwn(verdicts, plot.id) ? verdicts[plot.id] : undefined
    plot.whispRisk = verdict && verdict.shape === shapes?.get(plot.id) ? verdict.risk : ''
  }
}
