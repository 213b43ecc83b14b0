// Which lots may go under the deforestation regulation, by the plots that the page has or reads.
import { codesOf, judgeLot, type LotCompliance } from './core/eligible'
import type { FinishedLot } from '#records/finished-lots'
import type { Plot } from '#records/plots'
import { lots } from '#eudr/lots/lot-store'
import { EudrPlots } from '#eudr/plots/plots'
import { type SourcePlot, sourcePlots } from '#eudr/plots/source-plots'
import { EudrToll } from '#eudr/toll/toll'
import { modules } from '#utils/modules'
import { onChanged } from '#utils/news'
import { mapInSlices } from '#utils/page/slices'

type Place = Plot | SourcePlot | undefined
/** By partner and code: thousands of lots name the same few plots. Another map once plots are others. */
let places = new Map<string, Map<string, Place>>()

interface Judged {
  of: FinishedLot
  by: typeof places
  verdict: LotCompliance
}
/** By lot: those of ten years name a million plots. */
let known = new Map<string, Judged>()
onChanged('plots', () => {
  places = new Map()
  known = new Map()
})

/** Plots of gardens that the page does not show, by partner ('' for the company). */
const elsewhere = new Map<string, (code: string) => SourcePlot | undefined>()
const partnerOf = ({ tollPartnerId = '' }: FinishedLot) => tollPartnerId
const isShown = (lot: FinishedLot) =>
  partnerOf(lot) === (modules.getEudrMode?.() === 'toll' ? (modules.getTollPartner?.() ?? '') : '')

function findPlace(lot: FinishedLot, code: string): Place {
  const plot = EudrPlots.findPlot(code)
  const here = plot?.geometry && plot
  const other = elsewhere.get(partnerOf(lot))?.(code)
  const there = other?.outlines.length ? other : undefined
  return isShown(lot) ? here || there : there || here
}

function placesOf(lot: FinishedLot) {
  const found = places.get(partnerOf(lot)) ?? new Map<string, Place>()
  places.set(partnerOf(lot), found)
  return (code: string) => {
    const place = found.get(code)
    if (place || found.has(code)) return place
    found.set(code, findPlace(lot, code))
    return found.get(code)
  }
}

/** Reads the plots of lots from other gardens than the one that the page shows: a container may hold both. Fails where they cannot be read. */
export async function readSources(named: readonly FinishedLot[]) {
  const wanted = new Map<string, Set<string>>()
  await mapInSlices(named, (lot) => {
    const place = placesOf(lot)
    const unknown = codesOf(lot).filter((code) => !isShown(lot) || !place(code))
    if (!unknown.length) return
    const codes = wanted.get(partnerOf(lot)) ?? new Set()
    wanted.set(partnerOf(lot), codes)
    for (const code of unknown) codes.add(code)
  })
  for (const [tollPartnerId, codes] of wanted)
    elsewhere.set(tollPartnerId, await sourcePlots({ plotCodes: [...codes], tollPartnerId }))
  if (wanted.size) places = new Map()
  await judgeLots()
}

/** A page stays open all day: before it turns partners' lots away, it asks whether their plots were screened meanwhile. */
export async function readScreeningAnew(named: readonly FinishedLot[]) {
  const partners = new Set(named.filter((lot) => !lotCompliance(lot).ok).map(partnerOf))
  partners.delete('')
  await Promise.all([...partners].map((id) => EudrToll.readScreeningAnew(id)))
  if (partners.size) await EudrPlots.ensureLoaded()
}

const judge = (lot: FinishedLot): Judged => ({ of: lot, by: places, verdict: judgeLot(lot, placesOf(lot)) })
/** What a verdict rests on is the same, though the lot was read again. */
const isAbout = ({ of }: Judged, lot: FinishedLot) =>
  codesOf(of) === codesOf(lot) && of.tracing === lot.tracing && partnerOf(of) === partnerOf(lot)

/** All lots, in slices, for screens that count them by their verdicts. Until it is done the verdicts from before stand. */
export async function judgeLots(): Promise<void> {
  const [by, before] = [places, known]
  const next = new Map<string, Judged>()
  await mapInSlices([...lots], (lot) => {
    const kept = before.get(lot.id)
    next.set(lot.id, kept?.by === by && isAbout(kept, lot) ? kept : judge(lot))
  })
  if (places !== by) return judgeLots()
  known = next
}

export function lotCompliance(lot: FinishedLot): LotCompliance {
  const kept = known.get(lot.id)
  if (kept && isAbout(kept, lot)) return kept.verdict
  const judged = judge(lot)
  known.set(lot.id, judged)
  return judged.verdict
}

const MAX_NAMED = 5
/** Which of its garden plots speak against the lot, and what is to be done about them; '' for a good one. */
export function whyNot(lot: FinishedLot): string {
  const { ok, blank, total } = lotCompliance(lot)
  if (ok) return ''
  const place = placesOf(lot)
  const found: Record<'bad' | 'open' | 'lost', string[]> = { bad: [], open: [], lost: [] }
  for (const code of codesOf(lot)) {
    const plot = place(code)
    const kind = !plot ? 'lost' : plot.status === 'non_compliant' ? 'bad' : plot.status === 'compliant' ? '' : 'open'
    if (kind) found[kind].push(plot?.code || code)
  }
  const say = (codes: readonly string[], what: string) =>
    codes.length ? `${codes.slice(0, MAX_NAMED).join(', ')}${codes.length > MAX_NAMED ? '…' : ''} ${what}` : ''
  return [
    !total && 'chưa khai lô vườn nguồn',
    !!blank && `${blank} hồ nguồn chưa rõ lô vườn`,
    say(found.bad, 'không tuân thủ'),
    say(found.open, 'cần xác minh: bấm “Kiểm mất rừng” ở tab Nguồn gốc'),
    say(found.lost, 'thiếu tọa độ'),
  ]
    .filter(Boolean)
    .join('; ')
}
