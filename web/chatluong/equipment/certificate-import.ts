// Calibration certificates from a scanned bundle into the devices' dossiers: read, matched, looked over, applied.
import { nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { LAB_EQUIPMENT } from '#records/laboratory'
import type { LabDevice } from '#records/laboratory-devices'
import { attachFile, chooseFiles } from '#utils/offline/attachments'
import { isUnsentId } from '#utils/lists/device-list'
import { publish } from '#utils/modules'
import { takePages } from '#utils/papers/pdf-changing'
import { saveFile } from '#utils/papers/save-file'
import { documentId } from '#utils/text'
import { openNewDevice } from './certificates/certificate-new-device'
import { openScan, readCertificates, recordedNumbers, type Scan } from './certificates/certificate-reading'
import { reviewView } from './certificates/certificate-review'
import {
  type ImportRow,
  isReady,
  markRecorded,
  certificateNumber,
  certificateRecord,
  rowsOf,
} from './certificates/certificate-rows'
import { deviceByText, pagesOf } from './core/scanned-certificates'
import { deviceById, nameOfDevice, recordsChanged } from './equipment'
import { changeRecord } from './equipment-records'
import { idNow } from '#chatluong/frame/lists'
import { equipment } from '#chatluong/frame/page'

/** One bundle on its way; another file begins another one. */
interface Import {
  file: File
  dialog: Dialog
  /**
   * Missing until the file has been opened. Reading and storing take it as present.
   */
  scan?: Scan
  rows: ImportRow[]
  reading: boolean
  problem: string
  /**
   * Set when the search for certificates that are recorded already has failed, and cleared by the
   * next one that succeeds.
   */
  unchecked: boolean
  /** How many of those that are being written are stored. */
  saving?: { done: number; count: number }
}
/**
 * The import whose dialog is open. Work that goes on after a wait compares its own import with
 * this one, to notice that the dialog was closed or another file begun.
 */
let now: Import | undefined

async function open() {
  const [file] = await chooseFiles('application/pdf')
  if (!file) return
  const dialog = openDialog({
    id: 'calibImportModal',
    title: `🤖 Đọc giấy hiệu chuẩn — ${file.name}`,
    size: 'xl',
    // openDialog is called before now is set, so the contents and the buttons have to cope with
    // there being no import yet. The redraw after the assignment fills them.
    body: () =>
      now ? reviewView({ ...now, batches: now.scan?.batches ?? [], closed: !!now.saving, ...handlers }) : nothing,
    // While certificates are being written nobody leaves by accident.
    get cancel() {
      // A getter, like firm below, because saving begins and ends while the same dialog is open.
      return now?.saving ? '' : 'Đóng'
    },
    get firm() {
      return !!now?.saving
    },
    buttons: () => (now ? applyButton(now) : nothing),
    closed() {
      // The mark is put on the scan, which the reading holds as well. Clearing now afterwards
      // makes read drop a result that comes too late.
      if (now?.scan) now.scan.left = true
      now = undefined
    },
  })
  const mine: Import = { file, dialog, rows: [], reading: true, problem: '', unchecked: false }
  now = mine
  redraw()
  try {
    mine.scan = await openScan(file)
    await read(mine)
  } catch (error) {
    // Written to this import and not to now, so that a late failure cannot show up in the dialog
    // of another file.
    Object.assign(mine, { problem: reasonOf(error), reading: false })
    redraw()
  }
}

/** Also once more, for the batches that failed: what was done to the other rows stays. */
async function read(mine: Import) {
  const scan = mine.scan!
  mine.reading = true
  const certificates = await readCertificates(scan, redraw)
  // The reading can outlast the dialog. Without this check its rows would be matched and looked up
  // for nobody.
  if (now !== mine) return
  mine.rows = rowsOf(certificates, equipment, mine.rows)
  // A failed search does not stop the review, it only sets unchecked. apply searches again before
  // it writes anything.
  await lookUp(mine, mine.rows).catch((error: unknown) => {
    console.error('[do trung giay]', error)
    mine.unchecked = true
  })
  mine.reading = false
  // Said only if every batch was read. While one has failed, the certificates may be in that one,
  // and it can be read again.
  if (!certificates.length && scan.batches.every(({ state }) => state === 'read'))
    mine.problem = 'Không tìm thấy giấy hiệu chuẩn nào trong tệp.'
  changed()
}

/** Which certificates are recorded already? Answers how many of them were not known as such. */
async function lookUp(mine: Import, rows: readonly ImportRow[]) {
  // Applied rows are left out, because the record that would be found for them is the one this
  // import has just made.
  const open = rows.filter(({ applied }) => !applied)
  const news = markRecorded(open, await recordedNumbers(open.map(({ cert }) => cert)), equipment)
  mine.unchecked = false
  return news
}

/** Leaving asks first while there is something to apply. */
function changed() {
  if (now) now.dialog.changed = now.rows.some(isReady)
  redraw()
}

// ---- assignment

function assign(row: ImportRow, device: LabDevice, how: string) {
  // Typing, a suggestion and a newly made device all end here. The typed text is cleared, since it
  // may be left from a try that matched nothing, and the row is ticked.
  Object.assign(row, { equipId: device.id, how, typed: undefined, chosen: true })
  changed()
}

/** By what somebody typed in the row's field. */
function datThietBiTheoChu(at: number, typed: string) {
  const row = now?.rows[at]
  if (!row) return
  const text = typed.trim()
  const device = text ? deviceByText(text, equipment, nameOfDevice) : undefined
  if (device) return assign(row, device, 'chọn tay')
  // Without a match the earlier device is taken away too, so that the row cannot be applied to a
  // device that the text no longer names. The text stays as it was typed, to be corrected.
  Object.assign(row, { equipId: '', typed, how: text ? `⚠ không có thiết bị nào khớp "${text}"` : 'chưa chọn' })
  changed()
}

function datThietBi(at: number, id: string) {
  const [row, device] = [now?.rows[at], deviceById(id)]
  if (row && device) assign(row, device, 'chọn theo gợi ý mã')
}

/**
 * At most one form for a new device is open, kept with the position of its row; openForm closes
 * the earlier one first.
 */
let form: { at: number; dialog: Dialog } | undefined

function openForm(at: number) {
  const row = now?.rows[at]
  if (!row || !now) return
  dongTaoTB()
  const dialog = openNewDevice(row.cert, now.file.name, (made) => assign(row, made, 'thiết bị vừa lập từ giấy'))
  form = { at, dialog }
}
/** Makes the device that stands in the row's open form. */
const taoTB = async (at: number) => {
  // Saves only when the open form belongs to this row, so a call for another row does nothing.
  if (form?.at === at) await form.dialog.save()
}
function dongTaoTB() {
  form?.dialog.close()
  form = undefined
}

// ---- what comes of it

async function tachChuaGan() {
  const left = now?.rows.filter(({ equipId }) => !equipId) ?? []
  if (!left.length || !now?.scan) return showToast('Không còn giấy nào chưa gán', 'info')
  const { file, scan } = now
  // Certificates can share a page, hence the set, and the default sort would put 10 before 2.
  // Pages 9, 10 and 10, 11 give 9, 10, 11.
  const pages = [...new Set(left.flatMap(({ cert }) => pagesOf(cert, scan.pageCount)))].sort((a, b) => a - b)
  if (!pages.length) return showToast('Các giấy này không có số trang — không tách được', 'warning')
  try {
    // For three certificates out of lo1.pdf the name is "lo1 - chua gan (3 giay).pdf". The
    // fallback is for a file whose name is nothing but the ending.
    const name = `${file.name.replace(/\.pdf$/i, '') || 'giay'} - chua gan (${left.length} giay).pdf`
    saveFile(name, await takePages(scan.document, pages), 'application/pdf')
    showToast(`Đã tách ${left.length} giấy (${pages.length} trang) ra tệp riêng: ${name}`, 'success')
  } catch (error) {
    showToast(`Không tách được tệp: ${reasonOf(error)}`, 'error')
  }
}

function applyButton(mine: Import) {
  const { saving, rows, reading } = mine
  const ready = rows.filter(isReady).length
  // While certificates are being stored the button stays even if no row is ready any more, because
  // it carries the progress.
  if (reading || (!ready && !saving)) return nothing
  const busy = saving ? `Đang áp dụng ${saving.done}/${saving.count}…` : 'Đang kiểm tra…'
  return busyButton(`Áp dụng ${ready} giấy`, () => apply(mine), { busy })
}

/** Certificates of a device go one after the other, so that its plan follows from all of them. */
const PARALLEL = 4

async function apply(mine: Import) {
  const ready = mine.rows.filter(isReady)
  // A device that was made without a network may have been sent since, so the row takes over the
  // id that it has now.
  for (const row of ready) row.equipId = idNow(LAB_EQUIPMENT, row.equipId)
  // The id goes into the folder of the file and into the record, so nothing is written for any row
  // while one of them still has an unsent id.
  if (ready.some(({ equipId }) => isUnsentId(equipId)))
    return showToast('Có thiết bị vừa lập chưa gửi lên máy chủ — có mạng rồi áp dụng lại.', 'warning')
  // Somebody else may have recorded them since, or an earlier try whose answer was lost.
  const news = await lookUp(mine, ready)
  // Stops here instead of going on, so that somebody looks at the rows again. If the next press
  // finds nothing new, it goes on to the question.
  if (news) {
    changed()
    return showToast(`${news} giấy đã có trong hồ sơ thiết bị nên được bỏ tick — xem lại rồi áp dụng.`, 'warning')
  }
  // Rows that are ready although they have a record: store passes the id of that record on, so it
  // is changed and no second one is made.
  const over = ready.filter(({ recorded }) => recorded).length
  const failed = ready.filter(({ cert }) => cert.calibResult === 'khongdat').length
  const text = [
    over && `${over} giấy ghi đè bản ghi cũ.`,
    failed && `${failed} giấy ghi "Không đạt": thiết bị sẽ là KPH và cần hiệu chuẩn lại.`,
  ]
    .filter(Boolean)
    .join('\n')
  if (!(await ask({ title: `Áp dụng ${ready.length} giấy vào hồ sơ thiết bị?`, text, yes: 'Áp dụng' }))) return

  // The same object is held by the import and by the workers, so counting up here changes what the
  // button shows.
  const saving = (mine.saving = { done: 0, count: ready.length })
  redraw()
  // A queue of distinct devices that the workers share. Taking one involves no wait, so no two
  // workers get the same device. With six devices four start at once, and the other two go to
  // whoever is done first.
  const devices = [...new Set(ready.map(({ equipId }) => equipId))]
  let problem = ''
  async function work() {
    for (let id = devices.shift(); id; id = devices.shift())
      for (const row of ready.filter(({ equipId }) => equipId === id)) {
        // After the first failure no further certificate is begun, while those under way are
        // finished and counted. Only the first problem is kept for the message.
        if (problem) return
        try {
          await store(mine, row)
          saving.done++
        } catch (error) {
          console.error(error)
          problem ||= `Giấy ${certificateNumber(row)}: ${reasonOf(error)}`
        }
        redraw()
      }
  }
  await Promise.all(Array.from({ length: PARALLEL }, work))
  // Cleared before the message and the redraw, since the dialog cannot be closed as long as it is
  // set.
  mine.saving = undefined
  if (problem) showToast(`Đã lưu ${saving.done}/${ready.length} giấy. ${problem}`, 'error')
  else showToast(`Đã lưu ${saving.done} giấy vào hồ sơ thiết bị`, 'success')
  changed()
  await recordsChanged()
}

/** The record of a certificate, with its own pages. */
async function store({ scan }: Import, row: ImportRow) {
  const { cert, equipId, recorded } = row
  const bytes = await takePages(scan!.document, pagesOf(cert, scan!.pageCount))
  const file = new File([bytes], `${certificateNumber(row)}.pdf`, { type: 'application/pdf' })
  // The file goes up before the record is written, because the record carries its address, name
  // and path.
  const { url, ten, duong } = await attachFile(`qlcl/equipmentRecords/${equipId}`, file)
  const fields = { ...certificateRecord(row, deviceById(equipId)), fileUrl: url, fileName: ten, filePath: duong }
  // Put together from the device, number, day and starting page alone, so that another try for the
  // same row arrives at the same id.
  const paper = documentId(['giay', equipId, certificateNumber(row), cert.calibratedAt, cert.pageStart].join('_'))
  const id = await changeRecord({ id: recorded?.id, paper, fields })
  // Done as soon as this one is stored, so after a failure further on the next press takes only
  // the remaining rows.
  Object.assign(row, { applied: true, chosen: false, recorded: { id, ngay: cert.calibratedAt, equipId } })
}

const handlers = {
  changed,
  assign: datThietBiTheoChu,
  choose: datThietBi,
  create: openForm,
  split: tachChuaGan,
  // Uses the scan that is open already, so the file is not opened a second time.
  readAgain: async () => now && read(now),
}

/**
 * The position that some of these take counts from 0 in the rows of the open import. Without an
 * open import they change nothing.
 */
export const QlclCalibImport = { open, datThietBiTheoChu, datThietBi, taoTB, dongTaoTB, tachChuaGan }
publish({ QlclCalibImport })
