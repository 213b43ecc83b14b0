// The minutes as a PDF: a picture of their sheet as the server has them, kept in numbered versions.
import { drawNow } from '#components/screens'
import { type MinutesPdf, SUPERVISION_MINUTES, type SupervisionMinutes } from '#records/supervision-minutes'
import { db, doc, getDocFromServer, type Timestamp } from '#utils/db'
import { getDownloadURL, ref, storage, uploadBytesResumable } from '#utils/server/files'
import { sheetPdf } from '#utils/papers/pdf'
import { rightNow } from '#utils/server/server-clock'
import { signatureBox } from './core/signature-box'
import { form } from './minutes'
import { BbDaHuy, bbBanBuoc, bbBanThoi, type OverlayTask } from './overlay'
import { readLots } from './production'

/** More would mean that something else than minutes stands on the sheet. */
const MOST_PAGES = 61

/** The minutes as they are stored now, in the form too. */
export async function readAgain(id = form.id) {
  const data = (await getDocFromServer(doc(db, SUPERVISION_MINUTES, id))).data() as SupervisionMinutes | undefined
  if (!data) throw new Error('Biên bản không còn')
  if (id === form.id) form.data = data
  drawNow()
  return data
}

/** A picture of the sheet in front, with the places of its signatures. */
export async function bbTaoPDFBlob(task: OverlayTask) {
  bbBanBuoc(task, 'Đang chụp biên bản thành PDF… (biên bản dài, nhiều công nhân có thể mất 10–30 giây)')
  await new Promise((done) => setTimeout(done, 50)) // shows the step
  const sheet = document.getElementById('bbSheet')
  if (!sheet) throw new Error('Không tìm thấy khung biên bản')
  const { file, pages, boxes } = await sheetPdf(sheet, {
    className: 'dang-xuat-pdf',
    boxes: 'data-oky',
    mostPages: MOST_PAGES,
    step: () => bbBanThoi(task),
  })
  bbBanThoi(task)
  const oKy = Object.fromEntries(Object.entries(boxes).map(([key, box]) => [key, signatureBox(box)]))
  return { file, pdfPages: pages, oKy }
}

/** Stores one version; what is there is never replaced. */
export async function bbUploadPDF(file: Blob, version: number, task: OverlayTask, id = form.id) {
  const path = `${SUPERVISION_MINUTES}/${id}/bienban_v${version}_${Date.now()}.pdf`
  const place = ref(storage, path)
  const { task: upload, sent } = uploadBytesResumable(place, file, { contentType: 'application/pdf' })
  task.task = upload
  try {
    await sent
  } catch (error) {
    throw task.huy ? new BbDaHuy('Đã hủy') : error
  } finally {
    task.task = undefined
  }
  bbBanThoi(task)
  return { url: await getDownloadURL(place), path }
}

/** What the PDF must show has its own time of change. */
const changedAt = ({ updatedAt }: SupervisionMinutes) => {
  const { seconds = 0, nanoseconds = 0 } = (updatedAt ?? {}) as Partial<Timestamp>
  return `${seconds}.${nanoseconds}`
}

export interface Version {
  fields: MinutesPdf
  /** Fails where somebody has saved something since: then the PDF does not hold it. */
  isCurrent: (stored: SupervisionMinutes) => boolean
}

/** Builds and stores a version of the minutes as the server has them at this moment. */
export async function newVersion(version: number, task: OverlayTask): Promise<Version> {
  const { id } = form
  await readLots() // the tables name them
  const data = await readAgain(id)
  const pdfLuc = rightNow()
  bbBanThoi(task)
  const { file, pdfPages, oKy } = await bbTaoPDFBlob(task)
  bbBanBuoc(task, 'Đang đẩy bản PDF lên hệ thống…')
  const { url, path } = await bbUploadPDF(file, version, task, id)
  return {
    fields: { pdfUrl: url, pdfPath: path, pdfVersion: version, pdfPages, oKy, pdfLuc },
    isCurrent: (stored) => changedAt(stored) === changedAt(data),
  }
}
