// Downloads the documents of the open package: one of them, or the whole set with the files that belong to it.
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { duLieuVanBan } from '#hosomuasam/core/document-data'
import { banSao } from '#hosomuasam/core/package'
import { boVanBan, buocCuaVanBan, type PackageDocument, vanBanCuaGoi } from '#hosomuasam/core/document-sets'
import { buocCuaLoi, tachTomTat } from '#hosomuasam/core/findings'
import { dauVanBan } from '#hosomuasam/core/fingerprint'
import { parts } from '#hosomuasam/editor/parts'
import { on } from '#hosomuasam/events'
import { latestPackage } from '#hosomuasam/packages/open-package'
import { henLuu, page } from '#hosomuasam/page'
import type { ProcurementPackage } from '#records/procurement'
import { today } from '#utils/dates'
import { saveFile } from '#utils/papers/save-file'
import { freeName } from '#utils/text'
import { readOwnTemplates, layKhuon } from './templates'

const DOCX = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'

export interface ExtraFile {
  /** Path inside the ZIP: "Bao gia/1 - chao gia.pdf". */
  ten: string
  data: Uint8Array
}
/** What goes into the ZIP besides the documents. Each names what it could not fetch by itself. */
export const furtherFiles: ((pack: ProcurementPackage) => Promise<ExtraFile[]>)[] = []

const plain = (name: string) => name.replace(/[\\/:*?"<>|]/g, '-')

/** "03 - Tờ trình phê duyệt dự toán.docx"; alone, a document also names its package. */
const tenFile = ({ number, name }: PackageDocument, pack?: Pick<ProcurementPackage, 'ten_goi'>) =>
  `${[
    number,
    plain(name),
    plain(pack?.ten_goi ?? '')
      .slice(0, 50)
      .trim(),
  ]
    .filter(Boolean)
    .join(' - ')}.docx`

/** What was signed holds. The Word file says what the package says today: another signer, other goods. */
const SIGNED = 'Word cua van ban da ky/'

async function xuatCaBo(pack: ProcurementPackage, load: typeof layKhuon, extra: ExtraFile[] = []): Promise<Uint8Array> {
  const [{ dienKhuon }, { zipSync }] = await Promise.all([import('./fill'), import('fflate')])
  const files: Record<string, Uint8Array> = {}
  for (const { ten, data } of extra) files[freeName(ten, (name) => name in files)] = data
  const data = duLieuVanBan(pack)
  for (const paper of vanBanCuaGoi(pack)) {
    const place = parts.daKyHopLe?.(pack, paper) ? SIGNED : ''
    files[`${place}${tenFile(paper)}`] = dienKhuon(await load(paper.template), data)
  }
  return zipSync(files)
}

/** In the package that they were made of, even if somebody has typed on since then. */
function markDownloaded(pack: ProcurementPackage, documents: PackageDocument[], marks: string[]) {
  if (page.package !== pack || !me.writes) return
  pack.da_tai ??= {}
  for (const [at, { template }] of documents.entries()) pack.da_tai[template] = { h: marks[at]!, luc: today() }
  henLuu()
  redraw()
}
const marksOf = (pack: ProcurementPackage, documents: PackageDocument[]) =>
  documents.map((paper) => dauVanBan(pack, paper, vanBanCuaGoi(pack)))

async function taiMot(templateKey: string) {
  if (!page.package) return
  try {
    const [pack] = await Promise.all([latestPackage(), readOwnTemplates()])
    const paper = boVanBan(pack).find((one) => one.template === templateKey)
    if (!paper) throw new Error('văn bản không thuộc hình thức của gói')
    const { dienKhuon } = await import('./fill')
    const template = await layKhuon(templateKey)
    const marks = marksOf(pack, [paper])
    saveFile(tenFile(paper, pack), dienKhuon(template, duLieuVanBan(pack)), DOCX)
    markDownloaded(pack, [paper], marks)
    nhacLoi(buocCuaVanBan(paper, pack))
  } catch (error) {
    console.error(error)
    showToast(`Không tạo được văn bản: ${reasonOf(error)}`, 'error')
  }
}

/** As a download names it; a package without a name is "goi thau". */
const tenZip = ({ ten_goi }: Pick<ProcurementPackage, 'ten_goi'>) =>
  `Ho so - ${plain(ten_goi.trim()).slice(0, 80) || 'goi thau'}.zip`

async function taiBo() {
  if (!page.package) return
  showToast('Đang tạo bộ hồ sơ…', 'info')
  try {
    const [pack] = await Promise.all([latestPackage(), readOwnTemplates()])
    const taken = banSao(pack) // what is typed meanwhile is not in the documents
    const extra = await Promise.all(furtherFiles.map((files) => files(taken)))
    const zip = await xuatCaBo(taken, layKhuon, extra.flat())
    saveFile(tenZip(taken), zip as Uint8Array<ArrayBuffer>, 'application/zip')
    markDownloaded(pack, vanBanCuaGoi(taken), marksOf(taken, vanBanCuaGoi(taken)))
    nhacLoi()
  } catch (error) {
    console.error(error)
    showToast(`Không tạo được bộ hồ sơ: ${reasonOf(error)}`, 'error')
  }
}

/** After a download: the errors that it can show. An invitation goes out before there is a price. */
function nhacLoi(step = Infinity) {
  const errors =
    (page.package && parts.kiemGoi?.(page.package))?.filter((one) => one.muc === 'loi' && buocCuaLoi(one) <= step) ?? []
  if (!errors.length) return
  const first = errors.slice(0, 2).map(({ noi }) => tachTomTat(noi)[0].replace(/[.\s]+$/, ''))
  const more = errors.length > 2 ? `; … (+${errors.length - 2})` : ''
  const text = `Văn bản đã tải còn ${errors.length} lỗi: ${first.join('; ')}${more}.`
  if (page.tab === 'kt') showToast(text, 'warning')
  else showToast(text, 'warning', 10_000, { label: 'Xem & sửa →', tab: 'kt' })
}

on('click', '[data-tai]', ({ dataset }) => taiMot(dataset.tai!))
on('click', '#btnTaiBo', taiBo)
