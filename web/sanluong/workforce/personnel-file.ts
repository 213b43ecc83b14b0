// One personnel file: read, saved together with its private part, and what the register of workers takes over from it.
import { ask, showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { AUDIT_LOG } from '#records/audit-log'
import { COL } from '#records/garden'
import { COL_HR, PII_DOC, PII_SUB, type PersonnelFile, type WorkPeriod } from '#records/personnel-files'
import type { Weighing } from '#records/weighings'
import { hasLeft, type Worker } from '#records/workers'
import { auditEntry, slAudit } from '#sanluong/audit'
import { loadPc } from '#sanluong/catalogs'
import { doiName, toNameGoc } from '#sanluong/core/names'
import { PCS, type WithId } from '#sanluong/page'
import { SanluongAssign } from '#sanluong/panels/assign'
import { countPanels } from '#sanluong/panels/core/panel-code'
import { uploadFile } from '#utils/offline/attachments'
import { dayOf, isDay, showDay, thisMoment, today } from '#utils/dates'
import { notify } from '#utils/notify'
import {
  collection,
  db,
  deleteField,
  doc,
  getDocFromServer,
  getDocsFromServer,
  query,
  runTransaction,
  setDoc,
  where,
} from '#utils/db'
import { splitPersonalData, HOSO_FIELDS, isPersonalField } from './core/file-fields'
import { personnelFileId } from './core/worker-codes'
import { maySeePersonalData, isInHrScope, hasHrGrant } from './hr-access'
import { noPrivateFields } from './hr-import'
import { changeInRegister } from './move-worker'
import { stillOpenAccounts } from './open-accounts'
import { extensionOf } from '#utils/text'
import { merge, isEqual } from '#utils/together/merge'
import { tellOfBoth } from '#utils/together/merged-members'

/**
 * One open form, shared by the dialog and the functions below. They change it in place: typing
 * fills values and history, saving corrects the leaving day, the photo functions set photoUrl.
 * Only stored stays as it was read, because it is what the changes are measured against.
 */
export interface OpenFile {
  worker: WithId<Worker>
  /** What was stored when it was opened, with the personal data where they may be seen. */
  stored: Record<string, unknown>
  /** The leaving day that the form first showed. */
  leftBefore: string
  /** Every field as it stands in the form. */
  values: Record<string, string>
  /**
   * Copies of the stored rows: if they were the same objects, typing would change stored too, and
   * the save would find no difference.
   */
  history: WorkPeriod[]
  photoUrl: string
  canPii: boolean
}

const refOf = ({ idnhanvien }: Worker) => doc(db, COL_HR.nhansu, personnelFileId(idnhanvien))
/**
 * Personal data lie in a document of their own below the file, so they can be read and written
 * apart from it.
 */
const partOf = ({ idnhanvien }: Worker) => doc(db, COL_HR.nhansu, personnelFileId(idnhanvien), PII_SUB, PII_DOC)
const textOf = (value: unknown) => (typeof value === 'string' ? value : String(value ?? ''))

/** What the register knows goes into a file that does not have it yet. */
const fromRegister = (worker: Worker): Record<string, string | undefined> => ({
  maNV: worker.idnhanvien,
  hoTen: worker.ten_nhanvien,
  gioiTinh: worker.gioi_tinh,
  ngaySinh: worker.ngay_sinh,
  queQuan: worker.que_quan,
  phongBan: doiName(worker.idphongban) || worker.phongBanHS,
  boPhan: toNameGoc(worker.idbophan) || worker.boPhanHS,
  chucVu: worker.chuc_vu,
  ngayChinhThuc: dayOf(worker.ngay_vao_lam),
  ngayNghi: dayOf(worker.ngay_nghi_viec),
})

/**
 * Both are needed: a grant for personnel files at all, and the team of the worker within its
 * scope.
 */
export const maySeeFile = ({ idphongban }: Worker) => hasHrGrant() && isInHrScope(idphongban)

/**
 * Reads the file and, where allowed, its personal part. Both come from the server and not from a
 * local copy, because later changes are compared with this state.
 */
export async function readPersonnelFile(worker: WithId<Worker>): Promise<OpenFile> {
  const canPii = maySeePersonalData()
  const [file, part] = await Promise.all([
    getDocFromServer(refOf(worker)),
    canPii ? getDocFromServer(partOf(worker)) : undefined,
  ])
  // Noted only if there was something to see; the reading does not wait for the entry.
  if (part?.exists()) void slAudit('pii_view', { maNV: worker.idnhanvien })
  const stored: Record<string, unknown> = { ...part?.data(), ...file.data() }
  const known = fromRegister(worker)
  // An empty text in the file counts as missing too, so the register fills it. CN1 without a file
  // but with the name An in the register opens with hoTen "An". Such a value differs from stored,
  // so the first save writes it into the file even if nobody touched the field.
  const values = Object.fromEntries(HOSO_FIELDS.map(([, key]) => [key, textOf(stored[key] || known[key])]))
  const { workHistory = [], photoUrl = '' } = stored as Partial<PersonnelFile>
  return {
    worker,
    stored,
    leftBefore: values.ngayNghi!,
    values,
    history: workHistory.map((row) => ({ ...row })),
    photoUrl,
    canPii,
  }
}

/**
 * Trims the rows and drops those with nothing in them: a row added by the button and left blank is
 * not stored.
 */
const filled = (rows: readonly WorkPeriod[]) =>
  rows
    .map(({ tu, den, nd }) => ({ tu: tu.trim(), den: den.trim(), nd: nd.trim() }))
    .filter(({ tu, den, nd }) => tu || den || nd)

/** The file as it stands on the screen. */
export const editedFile = ({ stored, values, history, photoUrl }: OpenFile) => ({
  ...stored,
  ...values,
  photoUrl,
  workHistory: filled(history),
})

/** Rows that somebody else added or took out meanwhile stay so. */
export const mergedHistory = (
  shown: readonly WorkPeriod[],
  mine: readonly WorkPeriod[],
  stored: readonly WorkPeriod[],
) => [...merge({ shown, mine, stored })]

/** His panels, and the latex weighed in his name, tell until when somebody was here. */
async function stayedUntil(worker: Worker, left: string) {
  const { idnhanvien } = worker
  // Gathers doubts, and asks once with all of them together.
  const doubts = await SanluongAssign.takenAfter([{ idnhanvien, day: left }])
  // Strictly after the leaving day: that day itself may still have been worked, so a weighing on
  // it raises no doubt.
  const later = [where('idnhanvien', '==', idnhanvien), where('ngay', '>', left)]
  const { docs } = await getDocsFromServer(query(collection(db, COL.weighings), ...later))
  // Days are texts of the form YYYY-MM-DD, so sorting them as text puts the latest last.
  const days = docs.map((found) => (found.data() as Weighing).ngay).sort()
  if (days.length) doubts.push(`Còn ${days.length} phiếu cân sau ngày đó, cuối cùng ngày ${showDay(days.at(-1)!)}.`)
  // Said only if the day is already past and the register does not count him as gone yet.
  if (left < today() && !hasLeft(worker, today()))
    doubts.push('Ảnh và dữ liệu khuôn mặt đã đăng ký bị xóa ngay, không lấy lại được.')
  const title = `Nghỉ việc ngày ${showDay(left)}?`
  // Without doubts the answer is yes, and nobody is asked.
  return !doubts.length || ask({ title, text: doubts.join('\n\n'), yes: 'Vẫn lưu', no: 'Xem lại' })
}

/** Whoever has a leaving day is on no list any more: who begins anew after it must lose it. False: not yet. */
async function isBack({ worker, stored, values, leftBefore }: OpenFile) {
  const { ngayChinhThuc: first = '', ngayNghi: left = '' } = values
  // Nothing to settle unless both days are filled in and the leaving day lies before the first
  // one. Leaving on the very first day is allowed.
  if (!isDay(first) || !isDay(left) || left >= first) return true
  // A leaving day entered in this form that lies before the first day is a slip, not a return, so
  // it is refused instead of asked about.
  if (left !== leftBefore)
    throw new Error(`Ngày nghỉ việc ${showDay(left)} trước ngày làm việc chính thức ${showDay(first)}.`)
  // An old pair of days that nobody touched in this form raises no question, whether the first day
  // came from the file or from the register.
  if ([stored.ngayChinhThuc, dayOf(worker.ngay_vao_lam)].includes(first)) return true // as it stood there
  const isReturned = await ask({
    title: `Quay lại làm việc từ ${showDay(first)}?`,
    text: `Hồ sơ còn ghi nghỉ việc ${showDay(left)}: ngày này sẽ được bỏ, nếu không người này không có trong danh sách chấm công.`,
    yes: 'Đúng, làm lại',
    no: 'Xem lại',
  })
  // Emptied in the form itself: the save reads values next and takes the leaving day out of file
  // and register with it.
  if (isReturned) values.ngayNghi = ''
  return isReturned
}

/**
 * Writes what was changed, the personal data into their own part, with an entry in the log; leaving day and name go on into the
 * register. False: somebody thought better of it.
 */
export async function savePersonnelFile(file: OpenFile) {
  const { worker, stored, values, canPii } = file
  // Checked again here, since this can be called without the dialog.
  if (!maySeeFile(worker) || !me.writes) throw new Error('Bạn không có quyền sửa hồ sơ của người này.')
  // Comes before the changes are gathered, as it may empty the leaving day.
  if (!(await isBack(file))) return false
  const trimmed = Object.entries(values).map(([key, value]) => [key, value.trim()] as const)
  // Keeps only what differs from the stored text. "Thôn 1 " against a stored "Thôn 1" is no change
  // after trimming, while an emptied field is one and is written as ''. The code is left out; a
  // new file gets it from the worker below.
  const { base, pii } = splitPersonalData(
    Object.fromEntries(trimmed.filter(([key, value]) => key !== 'maNV' && value !== textOf(stored[key]))),
  )
  // Only a leaving day that is about to be written is asked about, so correcting a telephone
  // number does not bring the question up.
  if (isDay(base.ngayNghi) && !(await stayedUntil(worker, base.ngayNghi))) return false
  const before = (stored.workHistory ?? []) as WorkPeriod[]
  const mine = filled(file.history)
  const { idnhanvien: maNV, idphongban = '', idbophan = '' } = worker
  // Found by the id of the document and not by the code, as the two can differ: worker w5 may
  // carry the code CN5.
  const entry = doc(db, COL.workers, worker.id)
  const stamps = { updatedAt: thisMoment().toISOString(), updatedBy: me.id }
  // The reads come before the first write, as a transaction demands. It may run again if somebody
  // else writes meanwhile, so the values for later steps are handed back from the run that went
  // through.
  const [name, left] = await runTransaction(db, async (transaction) => {
    const now = (await transaction.get(refOf(worker))).data() as PersonnelFile | undefined
    const known = (await transaction.get(entry)).data() as Worker | undefined
    const part = Object.keys(pii).length && canPii ? (await transaction.get(partOf(worker))).data() : undefined
    tellOfBoth({ shown: stored, mine: { ...base, ...(part && pii) }, stored: { ...part, ...now } })
    // Only changed fields go in, so with merge a telephone number that a colleague entered
    // meanwhile stays. The history is merged row by row: shown a, b; mine b, c; stored a, b, d
    // gives b, d, c. A file that has no code yet also gets code and team.
    const change = {
      ...base,
      ...(!isEqual(before, mine) && {
        workHistory: mergedHistory(before, mine, now?.workHistory ?? []),
      }),
      ...noPrivateFields(),
      ...(!now?.maNV && { maNV, idphongban, idbophan }),
      ...stamps,
    }
    transaction.set(refOf(worker), change, { merge: true })
    // The log entry belongs to the same transaction: personal data are not changed without it, and
    // a failed save leaves no entry behind.
    if (canPii && Object.keys(pii).length) {
      transaction.set(partOf(worker), { ...pii, maNV }, { merge: true })
      transaction.set(doc(collection(db, AUDIT_LOG)), auditEntry('pii_edit', { maNV }))
    }
    // The register follows the file as it is now, not as this form first showed it.
    const next: Record<string, unknown> = { ...values, ...now, ...base }
    // The later spread wins: what was changed here, then what is stored now, then what the form
    // showed. An emptied name falls back to that of the register.
    const name = textOf(next.hoTen).trim() || known?.ten_nhanvien
    const left = isDay(next.ngayNghi) ? next.ngayNghi : ''
    // The register is written only if name or leaving day differ. No leaving day means that the
    // field is removed, not stored as an empty text.
    if (name !== known?.ten_nhanvien || left !== dayOf(known?.ngay_nghi_viec))
      transaction.update(entry, { ten_nhanvien: name, ngay_nghi_viec: left || deleteField(), ...stamps })
    return [name, left] as const
  })
  // Prepares the form for settleLeaving. If the leaving day was not changed here, both days become
  // the one now stored, and nothing is left to settle. Say the form showed 2026-03-01 and a
  // colleague stored 2026-04-30: both become 2026-04-30, and his change is not taken for one made
  // here.
  values.ngayNghi = left
  if (!('ngayNghi' in base)) file.leftBefore = left
  changeInRegister(worker, { ten_nhanvien: name, ngay_nghi_viec: left || undefined })
  return true
}

/** He has left, on another day than was written first. */
async function movePanels({ idnhanvien: code, ten_nhanvien: name = '' }: Worker, leftBefore: string, left: string) {
  try {
    const count = await SanluongAssign.leftOn(code, leftBefore, left)
    // False tells settleLeaving that no panels were moved, so it goes on to the open accounts and
    // the panels still held.
    if (!count) return false
    await loadPc()
    notify(`✅ ${name} (${code}) phụ trách ${count} phần cạo đến hết ${showDay(left)}.`, 'success')
  } catch (error) {
    await showAlert(`Lưu hồ sơ OK nhưng sổ phân công của ${name} (${code}) còn ghi ngày cũ: ${reasonOf(error)}`)
  }
  // Also true after a failure: the alert has told of it, and the caller stops there.
  return true
}

/** He works on, for good or for a while: the panels that the leaving day emptied are his again, unless somebody has them. */
async function giveBack({ idnhanvien: code, ten_nhanvien: name = '' }: Worker, leavingDay: string) {
  try {
    // Asks first which panels stand empty because of that leaving day; without any there is no
    // question.
    const codes = (await SanluongAssign.leftEmpty(code, leavingDay)).map(({ panel }) => panel.idvc_phancao)
    if (!codes.length) return
    const yes = await ask({
      title: `Giao lại ${codes.length} phần cạo cho ${name} (${code})?`,
      text: `Phần cạo trống vì hồ sơ từng ghi nghỉ việc ${showDay(leavingDay)}: ${codes.join(', ')}.`,
      yes: 'Giao lại',
      no: 'Để trống',
    })
    if (!yes) return
    // The message below gives the count from here and not the length of the list above, which was
    // read before the question.
    const count = await SanluongAssign.stay(code, name, leavingDay)
    await loadPc()
    // As people were promised, the server deletes it once somebody has left.
    const face =
      leavingDay < today()
        ? '\nKhuôn mặt đã xoá khi hồ sơ ghi nghỉ việc: đăng ký lại ở trang Điểm danh, nếu có dùng.'
        : ''
    await showAlert(`✅ ${name} (${code}) lại phụ trách ${count} phần cạo.${face}`)
  } catch (error) {
    await showAlert(
      `Lưu hồ sơ OK nhưng phần cạo của ${name} (${code}) còn trống, chưa giao lại được: ${reasonOf(error)}`,
    )
  }
}

/** Who leaves may leave panels behind. */
export async function settleLeaving({ worker, values, leftBefore }: OpenFile) {
  // Runs after savePersonnelFile and relies on the leaving day and leftBefore as it left them.
  const { idnhanvien: code } = worker
  const left = values.ngayNghi!
  // Also ends here when there was no leaving day before and there is none now.
  if (left === leftBefore) return
  // Who begins anew after it had really left.
  const isMistaken = isDay(leftBefore) && !(dayOf(values.ngayChinhThuc) > leftBefore)
  // A day up to today moves the end of his panels. No day, or a later one that is still to come,
  // means that he works on, and the panels are offered back. Example with today 2026-04-10: from
  // 03-01 to 03-20 moves them, from 03-01 to 05-01 gives them back.
  if (isMistaken && left && left <= today()) {
    if (await movePanels(worker, leftBefore, left)) return
  } else if (isMistaken && (!left || left > leftBefore)) return giveBack(worker, leftBefore)
  if (!left) return
  const open = await stillOpenAccounts([code])
  if (open) await showAlert(open)
  try {
    await loadPc()
    // Loaded anew just before, so the count rests on the present list. Panels already waiting for
    // somebody else are not counted.
    const panels = countPanels(PCS.filter(({ idnhanvien, trongChoPhan }) => idnhanvien === code && !trongChoPhan))
    if (!panels) return
    const yes = await ask({
      title: `Công nhân ${code} nghỉ việc ngày ${showDay(left)}.`,
      text: `Giải phóng ${panels} phần cạo của họ về "chưa phân công"?
(Phần cạo vẫn còn, chỉ bỏ người cạo — cần phân người mới.)${left > today() ? '\n\n⚠ Phần cạo trống ngay khi bấm, dù người này còn cạo đến ngày nghỉ. Để sau: phần cạo tự trống khi qua ngày đó.' : ''}`,
      yes: 'Giải phóng phần cạo',
      no: 'Để sau',
    })
    if (!yes) return
    const { freedPhanCao, closedCount } = await SanluongAssign.retireWorker(code, left, me.id)
    changeInRegister(worker, { ngay_nghi_viec: left })
    await loadPc()
    await showAlert(`✅ Đã ghi nghỉ việc. Giải phóng ${freedPhanCao} phần cạo, đóng ${closedCount} phân công.`)
  } catch (error) {
    await showAlert(`Lưu hồ sơ OK nhưng giải phóng phần cạo lỗi: ${reasonOf(error)}`)
  }
}

// ---- the photo

/** "Ảnh thẻ.JPG" → "jpg" */
export const photoKind = (name: string) => extensionOf(name).replace(/[^a-z0-9]/g, '') || 'jpg'

/**
 * Writes the photo alone, apart from the save of the form. A worker without a file gets one here,
 * so code and team go in with it; otherwise the file would not say whose it is.
 */
async function storePhoto({ worker, stored }: OpenFile, photoUrl: unknown) {
  const { idnhanvien: maNV, idphongban = '', idbophan = '' } = worker
  const place = stored.maNV ? {} : { maNV, idphongban, idbophan }
  await setDoc(refOf(worker), { photoUrl, ...place, updatedAt: thisMoment().toISOString() }, { merge: true })
}

export async function uploadHosoPhoto(file: OpenFile, photo: File) {
  if (!maySeeFile(file.worker)) throw new Error('Bạn không có quyền sửa hồ sơ của người này.')
  // Some files come without a type; they are sent as JPEG, while the ending in the path still
  // follows the name.
  const picture = photo.type ? photo : new Blob([photo], { type: 'image/jpeg' })
  const path = `nhansu_photos/${personnelFileId(file.worker.idnhanvien)}/photo.${photoKind(photo.name)}`
  const url = await uploadFile(path, picture)
  // The order matters: first the upload, then the address in the file, then the form. If a step
  // fails, the later ones do not happen, and the dialog goes on showing the former photo.
  await storePhoto(file, url)
  file.photoUrl = url
}

export async function removeHosoPhoto(file: OpenFile) {
  // The field is removed from the document, while the form uses an empty text for "no photo".
  await storePhoto(file, deleteField())
  file.photoUrl = ''
}

/**
 * Splits the one list of fields in two, so a field added there appears in the form and on paper
 * without a change here.
 */
export const fieldsOf = (personal: boolean) => HOSO_FIELDS.filter(([, key]) => isPersonalField(key) === personal)
