// A day's tapping plan beside its weighings, worker by worker: where they disagree, who tapped for whom, and what nobody
// tapped.
import type { TappingPlan } from '#records/tapping-plans'
import type { Weighing } from '#records/weighings'
import { panelKey } from '#sanluong/panels/core/panel-code'
import { readNumber } from '#utils/numbers'
import type { Attending } from './day'
import { isOnLeave, isDayAtWork, placeOf } from './placement'

export type PlanStatus = 'dacan' | 'chuacan' | 'nghi' | 'ngoaikh'
export const PLAN_STATUSES: readonly PlanStatus[] = ['dacan', 'chuacan', 'nghi', 'ngoaikh']

/** Who has not weighed may still do so today. */
export const notYetText = (day: string, today: string) => (day < today ? 'Không' : 'Chưa')
export const planStatusName = (status: PlanStatus, day: string, today: string) =>
  ({ dacan: 'Đã cân', chuacan: `${notYetText(day, today)} cân`, nghi: 'Nghỉ', ngoaikh: 'Cân ngoài KH' })[status]

export interface Substitute {
  id: string
  ten: string
  /** Has weighed for it. */
  can: boolean
}
export interface PlanRow {
  id: string
  ten: string
  /** Reception point. */
  to: string
  tt: PlanStatus
  /** Stands in the plan. */
  kh: boolean
  pcs: { ma: string; phien: string }[]
  /** Panels of the weighings. */
  pcCan: string[]
  nghi: boolean
  ly: string
  /** Slips, and those of latex that the worker tapped himself. */
  phieu: number
  tuCao: number
  /** Field latex in kg, kg × TSC, and kg of the other kinds. */
  nuoc: number
  nt: number
  tap: number
  choangCho: string[]
  choangBoi: Substitute[]
}
export interface Substitution {
  /** The substitute, and whose panels they are. */
  ai: string
  cho: string
  pcs: string[]
  /** Concluded from a weighing on somebody else's panel. */
  ngam: boolean
  can: boolean
}
export interface PlanCheck {
  ngay: string
  rows: PlanRow[]
  choang: Substitution[]
  /** Panels that nobody tapped, with the name of their worker. */
  bo: { pc: string; ten: string }[]
}

/** A code, or a JSON list of people; what is neither names nobody. */
export function substitutesOf(text: unknown): { id: string; ten: string }[] {
  const value = String(text ?? '').trim()
  if (!value) return []
  if (!/^[[{"]/.test(value)) return [{ id: value, ten: '' }]
  try {
    const people: unknown = JSON.parse(value)
    if (!Array.isArray(people)) return []
    return people.flatMap((one: { id?: unknown; idnhanvien?: unknown; name?: unknown; ten?: unknown } | null) => {
      const id = String(one?.id ?? one?.idnhanvien ?? '').trim()
      return id ? [{ id, ten: String(one?.name ?? one?.ten ?? '') }] : []
    })
  } catch {
    return []
  }
}

/** The same people by the codes that they have now. */
export function recodeSubstitutes(text: string, codeNow: (code: string) => string): string {
  if (substitutesOf(text).every(({ id }) => codeNow(id) === id)) return text
  if (!text.trim().startsWith('[')) return codeNow(text.trim())
  const inList = (name: string, value: unknown) =>
    name === 'id' || name === 'idnhanvien' ? codeNow(String(value).trim()) : value
  return JSON.stringify(JSON.parse(text, inList))
}

const add = (list: string[], one: string | undefined) => {
  if (one && !list.includes(one)) list.push(one)
}

const newRow = (id: string, ten: string, to: string): PlanRow => ({
  id,
  ten,
  to,
  tt: 'chuacan',
  kh: false,
  pcs: [],
  pcCan: [],
  nghi: false,
  ly: '',
  phieu: 0,
  tuCao: 0,
  nuoc: 0,
  nt: 0,
  tap: 0,
  choangCho: [],
  choangBoi: [],
})

interface Input extends Pick<Attending, 'periods' | 'resigned' | 'inScope'> {
  day: string
  today: string
  nameOf: (worker: string) => string
  sessionOf: (panel: string) => string
}

export function planCheck(
  plans: readonly TappingPlan[],
  weighings: readonly Weighing[],
  { day, today, periods, resigned, inScope, nameOf, sessionOf }: Input,
): PlanCheck {
  const rows = new Map<string, PlanRow>()
  /** The worker of each planned panel, by the panel's key. */
  const planned = new Map<string, string>()
  const pairs = new Map<string, Substitution>()
  function rowOf(id: string, name: string | undefined, to: string) {
    const row = rows.get(id) ?? newRow(id, nameOf(id) || name || id, to)
    rows.set(id, row)
    return row
  }
  function pair(ai: string, cho: string, panel: string | undefined, more: Partial<Substitution>) {
    const key = `${ai}|${cho}`
    const known = pairs.get(key) ?? { ai, cho, pcs: [], ngam: !!more.ngam, can: false }
    pairs.set(key, known)
    add(known.pcs, panel)
    known.can ||= !!more.can
  }

  const named = new Map<string, string>()
  for (const plan of plans) {
    const { idnhanvien: id, ten_nhanvien, idvc_phancao: ma = '', idphiencao } = plan
    const place = placeOf(periods, plan)
    if (!id || resigned(id, day) || !inScope(place)) continue
    const row = rowOf(id, ten_nhanvien, place.to)
    row.kh = true
    if (ma && !row.pcs.some((one) => one.ma === ma)) row.pcs.push({ ma, phien: idphiencao || sessionOf(ma) })
    if (ma && !planned.has(panelKey(ma))) planned.set(panelKey(ma), id)
    row.nghi ||= isOnLeave(plan)
    row.ly ||= (plan.ly_do_nghi ?? '').trim()
    for (const { id: ai, ten } of substitutesOf(plan.idnhanvien_caochoang)) {
      if (ai === id) continue
      if (ten) named.set(ai, ten)
      pair(ai, id, ma, {})
    }
  }

  const tapped = new Set<string>()
  for (const weighing of weighings) {
    if (!isDayAtWork(weighing)) continue
    const { idnhanvien, idvc_phancao: panel, ten_nvns, idnhanvien_caochoang } = weighing
    const place = placeOf(periods, weighing)
    if (!inScope(place)) continue
    const id = idnhanvien!
    const row = rowOf(id, ten_nvns, place.to)
    const latex = readNumber(weighing.nuoc) ?? 0
    row.phieu++
    row.nuoc += latex
    row.nt += latex * (readNumber(weighing.nuoc_tsc) ?? 0)
    for (const kind of ['chen', 'dong', 'day'] as const) row.tap += readNumber(weighing[kind]) ?? 0
    add(row.pcCan, panel)
    tapped.add(panelKey(panel))
    const others = substitutesOf(idnhanvien_caochoang).filter((one) => one.id !== id)
    for (const { id: ai, ten } of others) {
      if (ten) named.set(ai, ten)
      pair(ai, id, panel, { can: true })
    }
    if (!others.length) row.tuCao++
    const owner = planned.get(panelKey(panel))
    if (owner && owner !== id) pair(id, owner, panel, { ngam: true, can: true })
  }

  const choang = [...pairs.values()]
  const name = (id: string) => nameOf(id) || named.get(id) || rows.get(id)?.ten || id
  for (const { ai, cho, can } of choang) {
    rows.get(ai)?.choangCho.push(cho)
    rows.get(cho)?.choangBoi.push({ id: ai, ten: name(ai), can })
  }
  for (const row of rows.values())
    row.tt = !row.kh ? 'ngoaikh' : row.nghi && !row.tuCao ? 'nghi' : row.phieu ? 'dacan' : 'chuacan'

  // Today a panel still waits for its worker, unless he is on leave and nobody was put in his place.
  const isLeft = (row: PlanRow) => day < today || (row.nghi && !row.choangBoi.length)
  const bo = [...rows.values()].flatMap((row) =>
    isLeft(row)
      ? row.pcs.filter(({ ma }) => !tapped.has(panelKey(ma))).map(({ ma }) => ({ pc: ma, ten: row.ten }))
      : [],
  )
  return { ngay: day, rows: [...rows.values()], choang, bo }
}

// ---- how a row reads

const WAITING = ' — đăng ký KH, chưa cân'

/** For whom the worker tapped, and who tapped for him. */
export function substitutionTexts({ id, choangBoi }: PlanRow, { choang }: PlanCheck, nameOf: (id: string) => string) {
  const cho = choang
    .filter(({ ai }) => ai === id)
    .map(
      ({ cho: whose, pcs, ngam, can }) =>
        `${nameOf(whose)} (${pcs.join(', ')})${ngam ? ' *' : ''}${can ? '' : WAITING}`,
    )
  return { cho, boi: choangBoi.map(({ ten, can }) => ten + (can ? '' : WAITING)) }
}

export function notesOf({ id, tt, kh, nghi, ly, tuCao, pcs, pcCan }: PlanRow, { choang }: PlanCheck): string[] {
  const notes: string[] = []
  if (tt === 'nghi' || nghi) notes.push(ly ? `Lý do: ${ly}` : 'Không ghi lý do')
  if (nghi && tuCao) notes.push('Đánh nghỉ nhưng CÓ phiếu cân')
  const known = new Set(
    [...pcs.map(({ ma }) => ma), ...choang.filter(({ ai }) => ai === id).flatMap((pair) => pair.pcs)].map(panelKey),
  )
  const others = kh ? pcCan.filter((panel) => !known.has(panelKey(panel))) : []
  if (others.length) notes.push(`Cân phần ngoài KH: ${others.join(', ')}`)
  return notes
}
