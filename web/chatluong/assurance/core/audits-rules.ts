// Audit rounds: kinds and levels, the codes of findings, and how a finding and its corrective action know each other.
import type { CorrectionKind, CorrectiveAction } from '#records/corrective-actions'
import type { AuditFiles, AuditRound, Finding } from '#records/laboratory-assurance'
import { showDay } from '#utils/dates'
import type { Stored } from '#chatluong/register-frame/register-book'

type Kind = NonNullable<AuditRound['loai']>
type Labels = readonly (readonly [key: string, label: string])[]
interface KindOf {
  label: string
  forms: Labels
  /** The documents of its stages, by the name under which they are uploaded. */
  documents: readonly (readonly [upload: string, field: AuditFiles, label: string])[]
}
export const AUDIT_KINDS: Record<Kind, KindOf> = {
  noibo: {
    label: 'Nội bộ',
    forms: [
      ['dinhky', 'Định kỳ'],
      ['dotxuat', 'Đột xuất'],
      ['bosung', 'Bổ sung'],
    ],
    documents: [
      ['kehoach', 'tepKeHoach', 'Kế hoạch đánh giá'],
      ['phancong', 'tepPhanCong', 'Phân công đoàn đánh giá'],
      ['lich', 'tepLich', 'Lịch đánh giá'],
      ['ghichep', 'tepGhiChep', 'Ghi chép khi đánh giá'],
      ['tonghop', 'tepTongHop', 'Tổng hợp phát hiện'],
      ['baocao', 'tepBaoCao', 'Báo cáo đánh giá'],
    ],
  },
  benngoai: {
    label: 'Bên ngoài',
    forms: [
      ['giamsat', 'Giám sát'],
      ['landau', 'Công nhận lần đầu'],
      ['congnhanlai', 'Công nhận lại'],
      ['morong', 'Mở rộng phạm vi'],
    ],
    documents: [
      ['thongbao', 'tepThongBao', 'Thông báo, quyết định đoàn'],
      ['lich', 'tepLich', 'Chương trình đánh giá'],
      ['baocao', 'tepBaoCao', 'Báo cáo của đoàn'],
      ['tonghop', 'tepTongHop', 'Tổng hợp phát hiện'],
    ],
  },
}
export const auditKind = ({ loai }: Pick<AuditRound, 'loai'>): Kind => (loai === 'benngoai' ? 'benngoai' : 'noibo')
/** What closes a round: for an outside assessment the certificate that follows from it. */
export const signedLabel = (round: Pick<AuditRound, 'loai'>) =>
  auditKind(round) === 'benngoai' ? 'Giấy chứng nhận, quyết định công nhận' : 'Báo cáo đã ký'

export interface FindingLevel {
  key: string
  /** Begins the codes of its findings. */
  ma: string
  nhan: string
  mau: string
  /** Calls for a request, else for a repair sheet. */
  canHDKP: boolean
}
export const LEVELS: readonly FindingLevel[] = [
  { key: 'nc1', ma: 'NC1', nhan: 'NC loại 1', mau: 'var(--k-bad)', canHDKP: true },
  { key: 'nc2', ma: 'NC2', nhan: 'NC loại 2', mau: 'var(--k-warn)', canHDKP: true },
  { key: 'kn', ma: 'KN', nhan: 'Khuyến nghị', mau: 'var(--k-ok)', canHDKP: false },
]
export const findingLevel = (key: string) => LEVELS.find((one) => one.key === key) ?? LEVELS.at(-1)!
export const sheetKind = (finding: Finding): CorrectionKind => (findingLevel(finding.mucDo).canHDKP ? 'yhk' : 'suachua')

export const isClosed = ({ tepBanKy }: Pick<AuditRound, 'tepBanKy'>) => !!tepBanKy?.length
/** With its certificate an assessment has no open nonconformities; recommendations are followed on. */
export const mayRaise = (round: AuditRound, finding: Finding) =>
  !(auditKind(round) === 'benngoai' && isClosed(round) && findingLevel(finding.mucDo).canHDKP)

// ---- rounds

export const roundLabel = (round: Pick<AuditRound, 'loai' | 'dot' | 'tenDot'>) =>
  auditKind(round) === 'benngoai' ? (round.tenDot ?? '').trim() : `Đợt ${round.dot}`

/** "Nội bộ đợt 1/2026" */
export const auditTitle = (round: AuditRound) =>
  `${AUDIT_KINDS[auditKind(round)].label} ${roundLabel(round).toLowerCase()}/${round.nam || '…'}`

/** "Nội bộ đợt 1/2026 — Định kỳ" */
export function auditName(round: AuditRound) {
  const { forms } = AUDIT_KINDS[auditKind(round)]
  const form = forms.find(([key]) => key === round.hinhThuc)?.[1]
  const more = [form, auditKind(round) === 'benngoai' && round.toChuc].filter(Boolean).join(' · ')
  return auditTitle(round) + (more && ` — ${more}`)
}

/** When it took place. */
export const auditPeriod = ({ tuNgay, denNgay }: Pick<AuditRound, 'tuNgay' | 'denNgay'>) =>
  [...new Set([tuNgay, denNgay].filter(Boolean))].map(showDay).join(' – ')

const likeIt = (rounds: readonly AuditRound[], one: Pick<AuditRound, 'nam' | 'loai'>) =>
  rounds.filter((other) => +other.nam === +one.nam && auditKind(other) === auditKind(one))
export const nextAudit = (rounds: readonly AuditRound[], one: Pick<AuditRound, 'nam' | 'loai'>) =>
  likeIt(rounds, one).length + 1
/** Outside assessments are told apart by their names, internal audits by their numbers. */
export function isDoubleAudit(rounds: readonly AuditRound[], one: AuditRound) {
  const key = (round: AuditRound) => roundLabel(round).toLowerCase()
  return likeIt(rounds, one).some((other) => other.id !== one.id && key(other) === key(one))
}

// ---- findings

/** Gives each finding its id, the same on every device. */
export function withFindingIds<Round extends Pick<AuditRound, 'phatHien'>>(round: Round): Round {
  round.phatHien = withIds(round.phatHien)
  return round
}
function withIds(findings: readonly Finding[] = []): Finding[] {
  const taken = new Set(findings.map(({ id }) => id))
  return findings.map((one, at) => {
    if (one.id) return one
    const id = one.ma && !taken.has(one.ma) ? one.ma : `${one.ma}#${at}`
    taken.add(id)
    return { ...one, id }
  })
}

const hasNumber = (code: string) => /^(.+)-\d+$/.exec(code)
/** The code's level is no longer the finding's: the code has gone out on a sheet. */
export const isOldCode = ({ ma, mucDo }: Finding) => {
  const [, level] = hasNumber(ma) ?? []
  return level !== undefined && level !== findingLevel(mucDo).ma
}

/** The largest number of the level, and one: a code that was given is given to no other finding. */
export function nextFindingCode(findings: readonly Finding[], severity: string, except?: Finding) {
  const prefix = `${findingLevel(severity).ma}-`
  const numbers = findings
    .filter((one) => one !== except && one.ma?.startsWith(prefix))
    .map(({ ma }) => parseInt(ma.slice(prefix.length), 10) || 0)
  return `${prefix}${String(Math.max(0, ...numbers) + 1).padStart(2, '0')}`
}

/** A finding after its level was changed: its code follows, unless it stands on a sheet or was typed. */
export const atLevel = (findings: readonly Finding[], finding: Finding, mucDo: string): Finding => ({
  ...finding,
  mucDo,
  ma: finding.carId || !hasNumber(finding.ma) ? finding.ma : nextFindingCode(findings, mucDo, finding),
})

/** What two people have made of the findings at the same time. */
export function mergeFindings(before: readonly Finding[], mine: readonly Finding[], stored: readonly Finding[]) {
  const [old, now] = [withIds(before), withIds(stored)]
  const same = (list: readonly Finding[], { id }: Finding) => list.find((one) => one.id === id)
  const kept = now.flatMap((one) => {
    const [was, is] = [same(old, one), same(mine, one)]
    if (!is) return was && (!one.carId || was.carId) ? [] : [one]
    const changed = Object.entries(is).filter(([field, value]) => !was || value !== was[field as keyof Finding])
    return [{ ...one, ...Object.fromEntries(changed) }]
  })
  // Both may have given the same next code to a finding of their own.
  const theirs = new Set(now.filter((one) => !same(old, one) && !same(mine, one)).map(({ ma }) => ma))
  const added = mine.filter((one) => !same(now, one) && !same(old, one))
  return added.reduce((all, one) => {
    const isTaken = !one.carId && hasNumber(one.ma) && theirs.has(one.ma)
    return [...all, isTaken ? { ...one, ma: nextFindingCode([...all, ...added], one.mucDo) } : one]
  }, kept)
}

// ---- findings and sheets

/** The sheet of a finding; the link was written in three ways in the course of time. */
export function sheetOf<Sheet extends Stored<CorrectiveAction>>(
  roundId: string | null | undefined,
  { id, ma, carId }: Finding,
  sheets: readonly Sheet[],
): Sheet | undefined {
  if (!roundId) return undefined
  const own = sheets.filter((one) => one.auditRoundId === roundId)
  return (
    (carId && sheets.find((one) => one.id === carId)) ||
    own.find(({ findingId }) => findingId === id) ||
    (ma ? own.find((one) => !one.findingId && one.findingCode === ma) : undefined)
  )
}

export const findingOfSheet = (
  round: Pick<AuditRound, 'phatHien'> | undefined,
  { id, findingId, findingCode }: Partial<CorrectiveAction>,
) =>
  round &&
  ((findingId && round.phatHien.find((one) => one.id === findingId)) ||
    (findingCode && round.phatHien.find((one) => one.ma === findingCode)) ||
    (id && round.phatHien.find((one) => one.carId === id)) ||
    undefined)

/** Those for which a sheet of this kind can be written: without one, or with the one whose finding is to be kept. */
export function openFindings(
  round: Stored<AuditRound> | undefined,
  kind: CorrectionKind,
  sheets: readonly Stored<CorrectiveAction>[],
  keep?: string,
) {
  const ofKind = round?.phatHien.filter((one) => sheetKind(one) === kind) ?? []
  return { ofKind, open: ofKind.filter((one) => one.id === keep || !sheetOf(round!.id, one, sheets)) }
}

/** The findings with a sheet at the one that it belongs to, and nowhere else. */
export const linkedFindings = (findings: readonly Finding[], sheetId: string, findingId?: string) =>
  withIds(findings).map((one) => {
    if (one.id === findingId) return { ...one, carId: sheetId }
    if (one.carId !== sheetId) return one
    const { carId: _sheet, ...free } = one
    return free
  })
