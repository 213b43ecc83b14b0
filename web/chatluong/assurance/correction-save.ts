// Stores a sheet of corrective actions: under a number of its own, never over a colleague's words, and named by its finding.
import { ask, type Dialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { CorrectionKind, CorrectiveAction } from '#records/corrective-actions'
import { AUDIT_ROUNDS, type AuditRound } from '#records/laboratory-assurance'
import { withFindingIds, findingOfSheet, linkedFindings } from '#chatluong/assurance/core/audits-rules'
import { CAR_LOAI, isPending, isSigned, lackingOf } from '#chatluong/assurance/core/corrections-rules'
import { copyOf, trimmed } from '#chatluong/register-frame/register-book'
import { db, doc, runTransaction } from '#utils/db'
import { today } from '#utils/dates'
import { saySame } from '#utils/together/merge'
import { auditRegister } from './audits'
import { audits, corrections } from './assurance-books'
import { nextCorrectionNumber, freeNumber, withOwnNumber } from './corrections'

/**
 * Shared by the open dialog and the save, which changes it in place: a save replaces before,
 * clears proposed and may put another number into row.
 */
export interface OpenSheet {
  kind: CorrectionKind
  /** What the dialog holds; of the stored sheet only these fields are written. */
  row: CorrectiveAction
  /** The sheet as it was opened or last saved. */
  before?: CorrectiveAction & { id: string }
  /** The number that was proposed: at the first save another sheet may have got it. */
  proposed?: string
  dialog: Dialog
}

/**
 * Fields of both kinds with their starting values. Together with the names in texts they decide
 * which fields a row holds, and so which ones a save writes; a field missing from both is not
 * carried into the form.
 */
const common = { carCode: '', createdDate: '', boPhan: '', source: 'other', auditRoundId: '', findingId: '' }
/**
 * Names parted by any white space, line breaks included, since filledSheet splits them with /\s+/.
 * A space at either end would yield an empty field name.
 */
const texts = {
  yhk: `findingCode clause indicator issueDescription ngayNeu truongBoPhan truongNhomCGDG rootCauseAnalysis nguoiPhanTich
    ngayPhanTich bienPhap phanCong nguoiThucHien thoiGianHoanThanh daiDienLanhDao ngayPheDuyet ngayHoanThanh
    boaResponseDate evidence`,
  suachua: `findingCode issueDescription bienPhap ketQuaThucHien nguoiThucHien ngayHoanThanh xacNhanTruongDonVi evidence`,
}

/**
 * Gives the row for the form: a blank sheet with a proposed number and today's date, or a stored
 * sheet cut down to the fields of its kind. hasNews uses the same shape to compare versions.
 */
export function filledSheet(kind: CorrectionKind, sheet: CorrectiveAction | undefined): CorrectiveAction {
  const blank: CorrectiveAction = {
    ...common,
    ...Object.fromEntries(texts[kind].split(/\s+/).map((field) => [field, ''])),
    loaiPhieu: kind,
    status: 'open',
    tepDaKy: [],
    ...(kind === 'yhk' && { lanMoPhieu: '1', tepBangChung: [] }),
  }
  if (!sheet) {
    const day = today()
    return { ...blank, carCode: nextCorrectionNumber(kind), createdDate: day, ...(kind === 'yhk' && { ngayNeu: day }) }
  }
  // Only null and undefined take the starting value; a stored empty text stays empty.
  const own = Object.entries(blank).map(([field, value]) => [field, sheet[field as keyof CorrectiveAction] ?? value])
  const row = copyOf(Object.fromEntries(own) as CorrectiveAction)
  // These fallbacks fill only what is still empty: a bienPhap of its own is kept, and actionsText
  // steps in without one.
  row.bienPhap ||= sheet.actionsText ?? ''
  row.ngayHoanThanh ||= sheet.boaReportDate ?? ''
  if (kind === 'yhk') row.ngayNeu ||= sheet.createdDate || today()
  // The finding in the audit round has the last word on its id and code, so a code changed there
  // shows in the sheet even if the stored sheet still has the former one.
  const finding = findingOfSheet(roundOf(sheet), sheet)
  if (finding) Object.assign(row, { findingId: finding.id, findingCode: finding.ma })
  return row
}

export const roundOf = ({ auditRoundId }: CorrectiveAction) => {
  const round = audits.byId(auditRoundId)
  return round && withFindingIds(round)
}

/**
 * The end of the queue. Each call hangs its save on this promise and then takes its place.
 */
let turn: Promise<unknown> = Promise.resolve()
/** One save after the other: a second press finds the sheet stored, and nothing is added twice. */
export function storeSheet(sheet: OpenSheet, silent: boolean): Promise<boolean> {
  const mine = turn.then(() => save(sheet, silent))
  turn = mine
  return mine
}

/** Who closes a sheet, or locks it with its signed copy, reads first what a colleague has written since it was opened. */
async function hasNews({ kind, row, before }: OpenSheet) {
  // A new sheet has no earlier version to compare with, and without a successful load there is
  // nothing newer to show.
  if (!before || !(await corrections.load())) return false
  const now = corrections.byId(before.id)
  if (!now) return false // the save says so
  // Both stored versions get the shape of the row first, so a field that the record lacks equals
  // the empty field in the form and is not taken for news.
  const versions: object[] = [filledSheet(kind, before), filledSheet(kind, now), row]
  const [was, is, mine] = versions as [Values, Values, Values]
  // News is what changed in the store while the person left it alone. With 'A' at opening, 'B'
  // stored and 'A' in the form it counts; with 'C' in the form the person's own text stays.
  const news = Object.keys(is).filter((field) => !isSame(is[field], was[field]) && isSame(mine[field], was[field]))
  // The new value goes into before as well as row. Otherwise the next press would find the same
  // difference again and the sheet could never be closed.
  for (const field of news) for (const shown of [row, before]) Object.assign(shown, copyOf({ [field]: is[field] }))
  if (news.length) redraw()
  return news.length > 0
}
type Values = Record<string, unknown>
const isSame = (one: unknown, other: unknown) => saySame({ one }, { one: other })

/** Answers what the person hears of its number, where another sheet has got the proposed one. */
async function store(sheet: OpenSheet, written: CorrectiveAction, silent: boolean) {
  const { row, before, proposed } = sheet
  const locked = isSigned(before)
  const number = written.carCode
  // Only a proposed number may be exchanged for a free one; a number typed by the person is left
  // as it is here.
  const isProposed = number === proposed && !locked
  if (isProposed) written.carCode = await freeNumber({ ...written, id: before?.id })
  // Once a signed copy locks the sheet, only the list of signed copies is written and the other
  // fields of the row are left out.
  const change = locked ? { tepDaKy: row.tepDaKy ?? [] } : written
  const write = () => corrections.save({ ...before, ...change } as CorrectiveAction, before)
  // Then the dialog closes, with all that would be typed meanwhile.
  const saved = await (silent ? write() : withProgress('Đang lưu…', write))
  // Only a new sheet that has reached the server is checked for its number here.
  const entry = !before && saved.sent ? await withOwnNumber(saved.entry) : saved.entry
  // From now on the dialog holds a stored sheet: the next save changes this one instead of adding
  // another, and no longer treats its number as proposed.
  sheet.before = copyOf(entry)
  sheet.proposed = undefined
  // Nothing to tell if the number stayed. If HĐKP-2026-001 was proposed but stored as
  // HĐKP-2026-002, the note names both and the form takes over the second.
  if ((before && !isProposed) || entry.carCode === number) return ''
  row.carCode = entry.carCode
  return ` với số ${entry.carCode}: ${number} đã có phiếu khác dùng`
}

function refuse(reason: string) {
  showToast(reason, 'warning')
  return false
}

async function save(sheet: OpenSheet, silent: boolean) {
  const { kind, row, before, dialog } = sheet
  const written = trimmed(row)
  if (!written.carCode) return refuse('Nhập số phiếu')
  const locked = isSigned(before)
  // True only for the step from open to closed, or for a new sheet that is closed at once. Saving
  // a sheet that was closed before asks nothing again.
  const closes = !isPending(written) && (!before || isPending(before))
  const signs = isSigned(written) && !locked
  // Comes before the question about missing parts, since a colleague may just have filled them in.
  if ((closes || signs) && (await hasNews(sheet)))
    return refuse('Phiếu này vừa được sửa trên máy khác. Xem lại rồi bấm lần nữa.')
  // Asked only for a request that a person closes by hand; a silent save cannot wait for an
  // answer.
  const lacking = kind === 'yhk' && !silent && !locked && closes && lackingOf(written)
  if (lacking && !(await ask({ title: `Phiếu chưa có ${lacking}. Vẫn đóng phiếu?`, yes: 'Vẫn đóng', no: 'Xem lại' })))
    return false
  // Taken back in the catch, so that after a failure the dialog still knows of unsaved words.
  dialog.changed = false
  let note = ''
  try {
    note = await store(sheet, written, silent)
  } catch (error) {
    dialog.changed = true
    await corrections.load()
    // Read after the fresh load: if the sheet was not locked here but is signed now, a colleague's
    // signed copy explains the refusal better than the bare error.
    const closed = !locked && isSigned(corrections.byId(before?.id))
    const reason = closed ? 'phiếu đã được khóa bằng bản ký trên máy khác, mở lại phiếu để xem' : reasonOf(error)
    showToast(`Lỗi: ${reason}`, 'error')
    return false
  }
  // store has already replaced sheet.before, while the local before is still the former version.
  // That is how the round the sheet used to belong to is known.
  if (!locked) await linkToFinding(sheet.before!, before?.auditRoundId)
  redraw()
  if (silent) return true
  showToast(`Đã lưu ${CAR_LOAI[kind].label.toLowerCase()}${note}`, 'success')
  dialog.close()
  return true
}

/** The finding names its sheet. What fails here is found again by the sheet's own fields. */
async function linkToFinding(sheet: CorrectiveAction & { id: string }, former?: string) {
  try {
    // A sheet moved to another round is first taken up with the former one, without a finding id,
    // and then with the finding it belongs to now.
    if (former && former !== sheet.auditRoundId) await link(former, sheet.id)
    const round = roundOf(sheet)
    const finding = findingOfSheet(round, sheet)
    if (round && finding && finding.carId !== sheet.id) await link(round.id, sheet.id, finding.id)
  } catch (error) {
    // The sheet itself is stored by now, so a failed link is only logged and the save still counts
    // as done.
    console.warn('Gắn phiếu vào phát hiện:', (error as Error).message)
  }
}

async function link(roundId: string, sheetId: string, findingId?: string) {
  const place = doc(db, AUDIT_ROUNDS, roundId)
  // The findings are written back as one whole list, so reading and writing share a transaction; a
  // change by someone else in between would otherwise be lost. A round that no longer exists is
  // left alone.
  const found = await runTransaction(db, async (transaction) => {
    const stored = (await transaction.get(place)).data() as AuditRound | undefined
    if (!stored) return undefined
    const next = linkedFindings(stored.phatHien, sheetId, findingId)
    transaction.update(place, { phatHien: next })
    return next
  })
  const round = audits.byId(roundId)
  if (!found || !round) return
  round.phatHien = found
  const { row } = auditRegister
  // The form of this round may be open with unsaved findings. The link is set in its own list,
  // because putting the stored list there would wipe out what was typed.
  if (row?.id === roundId) row.phatHien = linkedFindings(row.phatHien, sheetId, findingId)
}
