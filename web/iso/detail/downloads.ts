// A document's files leave the page: as they are while it is in force, and stamped as an uncontrolled copy afterwards.
import { ask } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { STATUS_LABELS } from '#iso/constants'
import { docOf } from '#iso/page'
import { fetchStored } from '#iso/viewers/stored-file'
import type { IsoVersion } from '#records/iso-documents'
import { today } from '#utils/dates'
import { safeUrl } from '#utils/html'
import { publish } from '#utils/modules'
import { editPdf, savePdf } from '#utils/papers/pdf-changing'
import { saveFile } from '#utils/papers/save-file'
import { plainLetters } from '#utils/text'

/** Their files may leave without a stamp. */
export const isOpenStatus = (status: string | undefined) =>
  ['active', 'approved', 'review', 'draft'].includes(status ?? '')

/**
 * Serves the PDF or the soft file of a document. A PDF of a document that is no longer open goes
 * to downloadDocPdfWithWatermark instead. That function sends open documents back here by the same
 * isOpenStatus test, so a call changes over at most once.
 */
export async function downloadDocFile(id: string, kind: 'pdf' | 'soft'): Promise<void> {
  const doc = docOf(id)
  if (!doc) return showToast('Không tìm thấy tài liệu', 'error')
  if (kind === 'pdf' && !isOpenStatus(doc.status)) return downloadDocPdfWithWatermark(id)
  const soft = kind === 'soft'
  const place = soft ? { url: doc.softUrl, path: doc.softPath } : { url: doc.pdfUrl, path: doc.pdfPath }
  // The url decides whether there is a file at all. The path is merely passed along with it to
  // fetchStored.
  if (!place.url) return showToast('Tài liệu chưa có file', 'error')
  const ending = soft ? (doc.softFileType ?? 'docx') : 'pdf'
  const stored = soft ? doc.softFileName : doc.pdfFileName
  // The stored name wins. Empty strings fall through as well as missing values: code QT-01 in
  // version 3 without a stored name gives QT-01_v3.pdf.
  const name = stored || `${doc.docCode || 'document'}_v${doc.currentVersion || '1.0'}.${ending}`
  showToast('Đang tải file...', 'info')
  try {
    saveFile(name, await fetchStored(place))
    showToast(`✅ Đã tải xuống: ${name}`, 'success')
  } catch (error) {
    console.error('[download]', error)
    // The closing full stop of the reason is cut off, because the sentence adds its own.
    showToast(`Lỗi tải: ${reasonOf(error).replace(/\.$/, '')}. Mở tab xem rồi Ctrl+S.`, 'error')
    // The file is opened in a tab so that it can still be saved by hand, as the message says.
    window.open(safeUrl(place.url), '_blank', 'noopener')
  }
}

/**
 * The part that documents and earlier versions have in common, so that both can go through
 * saveStamped. Without a status the small line at the foot leaves that place blank.
 */
type Withdrawn = Pick<IsoVersion, 'docCode' | 'pdfUrl' | 'pdfPath'> & { status?: string }

/**
 * Written without accents because it is drawn in Helvetica Bold. drawText throws on a letter that
 * the font cannot encode.
 */
const STAMP = 'BAN SAO - KHONG KIEM SOAT'
const TILT_DEGREES = 30

/** The fonts that every PDF reader has know no Vietnamese letters. */
async function stamped(doc: Withdrawn) {
  // Loaded here rather than at the top, so the PDF library is fetched when somebody first needs a
  // stamp.
  const { degrees, rgb, StandardFonts } = await import('@cantoo/pdf-lib')
  const pdf = await editPdf(await fetchStored({ url: doc.pdfUrl, path: doc.pdfPath }))
  const font = await pdf.embedFont(StandardFonts.HelveticaBold)
  const about = plainLetters(`Status: ${doc.status ?? ''} | Code: ${doc.docCode ?? ''} | Downloaded: ${today()}`)
  // What is still outside printable ASCII after plainLetters becomes a question mark. One odd
  // letter in a code would otherwise make drawText throw and stop the whole download.
  const line = about.replace(/[^\x20-\x7E]/g, '?')
  for (const page of pdf.getPages()) {
    // Scans are often stored lying: the stamp stands as the page is shown.
    const stored = page.getSize()
    // Brings the angle into 0 to 359, since a PDF may hold a negative one: -90 becomes 270.
    const turn = ((page.getRotation().angle % 360) + 360) % 360
    // Width and height as the reader sees them. They change places at 90 and 270, where the
    // remainder by 180 is not zero.
    const { width, height } = turn % 180 ? { width: stored.height, height: stored.width } : stored
    // Takes a point measured from the lower left corner of the page as shown and gives its place
    // on the page as stored. A page stored as 595 by 842 and turned by 90 is shown as 842 by 595,
    // so (30, 20) becomes (575, 30). The text is turned by the same angle to read upright.
    const place = (x: number, y: number, tilted = 0) => {
      const at = { 90: [height - y, x], 180: [width - x, height - y], 270: [y, width - x] }[turn] ?? [x, y]
      return { x: at[0]!, y: at[1]!, rotate: degrees(turn + tilted) }
    }
    const x = Math.max(20, width / 2 - 200)
    const tilt = (TILT_DEGREES * Math.PI) / 180
    // Down to the right from the middle of the page: as large as both edges leave room for its last word.
    const room = Math.min((width - x - 20) / Math.cos(tilt), (height / 2 - 30) / Math.sin(tilt))
    // On an upright A4 page of 595 by 842, x is 97.5 and room is about 551, the smaller of 477.5 /
    // cos 30° and 391 / sin 30°. The width at size 1 is the width per point of size, so the
    // division gives the largest size that fits, capped at 48.
    page.drawText(STAMP, {
      ...place(x, height / 2, -TILT_DEGREES),
      size: Math.min(48, room / font.widthOfTextAtSize(STAMP, 1)),
      font,
      color: rgb(0.85, 0.1, 0.1),
      opacity: 0.25,
    })
    page.drawText(line, { ...place(30, 20), size: 8, font, color: rgb(0.6, 0.1, 0.1), opacity: 0.6 })
  }
  return savePdf(pdf)
}

/**
 * The counterpart of downloadDocFile for documents out of force. It asks first, then saves a
 * stamped PDF.
 */
export async function downloadDocPdfWithWatermark(id: string): Promise<void> {
  const doc = docOf(id)
  if (!doc?.pdfUrl) return showToast('Không có file PDF', 'error')
  if (isOpenStatus(doc.status)) return downloadDocFile(id, 'pdf')
  await saveStamped(
    doc,
    `Tài liệu này đã ${STATUS_LABELS[doc.status!] ?? doc.status}`,
    `${doc.docCode || 'doc'}_BAN_SAO`,
  )
}

/** What another revision has replaced is out of force, too. */
export const downloadVersionStamped = (version: IsoVersion) =>
  saveStamped(
    version,
    `Lần soát xét ${version.version} không còn hiệu lực`,
    `${version.docCode || 'doc'}_lan_${version.version}_BAN_SAO`,
  )

/**
 * Both stamped downloads end here. Unlike downloadDocFile it does not open the stored file when
 * something fails, because that would hand out a copy without the stamp.
 */
async function saveStamped(doc: Withdrawn, why: string, name: string) {
  const text = 'File sẽ được đóng dấu mờ "BẢN SAO – KHÔNG KIỂM SOÁT" trước khi tải về để tránh dùng nhầm.\n\nTiếp tục?'
  if (!(await ask({ title: `⚠️ ${why}`, text }))) return
  showToast('Đang xử lý watermark, chờ chút...', 'info')
  try {
    // The stamping is awaited before saveFile is called, so an error on any page means that
    // nothing is saved.
    saveFile(`${name}.pdf`, new Blob([await stamped(doc)], { type: 'application/pdf' }))
    showToast('✅ Đã tải file kèm watermark', 'success')
  } catch (error) {
    console.error('[watermark]', error)
    showToast(`Lỗi watermark: ${reasonOf(error).replace(/\.$/, '')}. Tệp chưa đóng dấu không được tải về.`, 'error')
  }
}

publish({ downloadDocFile, downloadDocPdfWithWatermark })
