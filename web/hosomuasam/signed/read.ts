// The AI reads signed copies of the open package, one of them or all.
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { SIGNED_COPY_PROMPT } from '#hosomuasam/core/ai-instructions'
import { type Difference, doiChieuDaKy } from '#hosomuasam/core/collation'
import { apCauChu, apMucDaKy, ghiApDung, oAoCuaGoi } from '#hosomuasam/core/corrections'
import { duLieuVanBan } from '#hosomuasam/core/document-data'
import { type PackageDocument, vanBanCuaGoi } from '#hosomuasam/core/document-sets'
import { banSao } from '#hosomuasam/core/package'
import { isSettled } from '#hosomuasam/core/settled'
import { MOST_PER_REQUEST } from '#hosomuasam/core/quotation-reading'
import { chuanHoaDaKy, thongTinDaKy } from '#hosomuasam/core/signed-reading'
import {
  signedCopyOf,
  missingSignatures,
  isProposed,
  khopLoaiVb,
  isOfOtherPackage,
  nguoiPhaiKy,
  trangThaiBanKy,
} from '#hosomuasam/core/signed-status'
import { withoutSigners, oChuCuaGoi, xepSuaDoi } from '#hosomuasam/core/wording'
import { layKhuon } from '#hosomuasam/documents/templates'
import { henLuu, luuGoi, page } from '#hosomuasam/page'
import type { ProcurementPackage, SignedReading, StoredFile } from '#records/procurement'
import { askAi, fileForAi, jsonOf } from '#utils/server/ai-gateway'
import { sum } from '#utils/numbers'
import { taiKinhNghiem } from './lessons'

type Words = (pack: ProcurementPackage) => string

/** The document's words as the app prints them; without its template nothing is compared. */
export async function printedWords(templateKey: string): Promise<Words> {
  try {
    const [template, { chuVanBan }] = await Promise.all([layKhuon(templateKey), import('#hosomuasam/documents/fill')])
    return (pack) => chuVanBan(template, duLieuVanBan(pack))
  } catch (error) {
    console.error(error)
    return () => ''
  }
}

async function stored({ path, kieu }: StoredFile) {
  const { getBytes, ref, storage } = await import('#utils/server/files')
  return new Blob([await getBytes(ref(storage, path))], { type: kieu })
}

/** Copies that are being read, by their first file. */
const reading = new Set<string>()
export const isBeingRead = (path: string | undefined) => !!path && reading.has(path)

/** `files`: just uploaded; else the stored ones are read. `auto` takes over at once what the copy says otherwise. */
export async function phanTichDaKy(template: string, files: Blob[] = [], auto = false): Promise<boolean> {
  const [pack, id] = [page.package, page.packageId]
  const paper = pack && vanBanCuaGoi(pack).find((one) => one.template === template)
  const copy = paper && signedCopyOf(pack, template)
  const path = copy?.tep[0]?.path
  if (!copy || !path || reading.has(path) || !me.writes) return false
  reading.add(path)
  redraw()
  try {
    const sent = files.length ? files : await Promise.all(copy.tep.map(stored))
    if (sum(sent.map(({ size }) => size)) > MOST_PER_REQUEST)
      throw new Error('file quá 18 MB — quét nhẹ hơn rồi tải lại bản ký')
    const words = await printedWords(template)
    const printed = words(pack)
    const answer = await askAi({
      app: 'hosomuasam',
      system: SIGNED_COPY_PROMPT,
      text: thongTinDaKy(pack, paper, printed),
      files: await Promise.all(sent.map(fileForAi)),
      json: true,
      maxOutputTokens: 32768,
      thinkingBudget: 1024,
    })
    const read = chuanHoaDaKy(jsonOf(answer))
    if (!page.package || page.packageId !== id) {
      showToast(
        `Đã chuyển sang gói khác khi AI chưa đọc xong bản ký “${paper.name}” — mở lại gói “${pack.ten_goi}”, bấm 🔍 cạnh bản ký rồi “🔄 Cho AI đọc lại”.`,
        'warning',
      )
      return false
    }
    if (signedCopyOf(page.package, template)?.tep[0]?.path !== path) return false // another copy has taken its place
    take(page.package, paper, read, { printed, words, auto })
    void luuGoi().then((saved) => (saved ? taiKinhNghiem() : undefined))
    if (!auto) {
      const { ma, nhan } = trangThaiBanKy(page.package, paper)
      showToast(`Đã đọc bản ký “${paper.name}”: ${nhan}`, ma === 'hop_le' ? 'info' : 'warning')
    }
    return true
  } catch (error) {
    console.error(error)
    showToast(`AI chưa đọc được bản ký “${paper.name}”: ${reasonOf(error)}`, 'error')
    return false
  } finally {
    reading.delete(path)
    redraw()
  }
}

interface Comparison {
  printed: string
  words: Words
  auto: boolean
}

function take(
  pack: ProcurementPackage,
  paper: PackageDocument,
  read: SignedReading,
  { printed, words, auto }: Comparison,
) {
  const copy = signedCopyOf(pack, paper.template)!
  copy.ai = read
  // Read again, it stays signed by those who had to sign it then.
  if (!copy.phai_ky?.length || missingSignatures(read, copy.phai_ky).length) copy.phai_ky = nguoiPhaiKy(pack, paper)
  // A paper of another kind says nothing about this one.
  if (khopLoaiVb(paper, read)) {
    const differences = doiChieuDaKy(pack, paper, read).filter(({ muc }) => muc === 'khac')
    const isOther = isOfOtherPackage(pack, read)
    const corrected = auto ? pack : banSao(pack)
    const isFree = ({ path = '' }: { path?: string }) => !isSettled(pack, path)
    const proposed = (one: Difference) => isFree(one) && isProposed(pack, paper, one)
    const applied = apMucDaKy(corrected, auto ? differences.filter(proposed) : differences)
    const signers = [...read.nguoi_ky, ...nguoiPhaiKy(pack, paper).map((ten) => ({ ten }))]
    const wording = isOther ? [] : withoutSigners(read.sua_doi ?? [], signers)
    if (wording.length && printed) {
      const oChu = oChuCuaGoi(corrected, oAoCuaGoi(corrected))
      const changes = xepSuaDoi(wording, { chuTruoc: printed, chuSau: words(corrected), oChu })
      const isClear = ({ cach, o = [] }: (typeof changes)[number]) =>
        cach === 'khuon' || (cach === 'o' && o.every(isFree))
      if (auto) applied.push(...apCauChu(pack, changes.filter(isClear), paper.template))
      copy.ai.sua_doi_xem = changes
        .filter((change) => change.cach !== 'da_khop' && !(auto && isClear(change)))
        .map(({ cu, moi, ly }) => ({ cu, moi, ...(ly && { ly }) }))
    }
    if (auto) ghiApDung(copy, applied)
  }
  henLuu()
}

// ---- all of them

let progress = ''
export const rereadProgress = () => progress

export async function docLaiMoiBanKy() {
  const [pack, id] = [page.package, page.packageId]
  const documents = pack ? vanBanCuaGoi(pack).filter(({ template }) => signedCopyOf(pack, template)) : []
  const n = documents.length
  if (!n || progress || !me.writes) return
  const text =
    `AI đọc lại ${n} bản ký (khoảng ${n * 30} giây), so cả câu chữ với văn bản app xuất rồi TỰ SỬA dữ liệu gói + ` +
    'văn bản xuất sau theo bản ký (từng văn bản có Hoàn tác ở nút 🔍). Tiếp tục?'
  if (!(await ask({ title: 'Đọc lại mọi bản ký', text, yes: 'Đọc lại' }))) return
  let done = 0
  try {
    for (const [at, { number, template }] of documents.entries()) {
      if (page.packageId !== id) return showToast('Đã chuyển gói — dừng đọc lại', 'warning')
      progress = `🔄 Đang đọc ${at + 1}/${n}: ${number}…`
      redraw()
      if (await phanTichDaKy(template, [], true)) done++
    }
    showToast(
      `Đã đọc lại ${done}/${n} bản ký và sửa theo bản ký — bấm 🔍 từng văn bản để xem đã sửa gì. ` +
        'Văn bản đã tải trước đó hiện “⚠ tải lại”.',
      done < n ? 'warning' : 'info',
    )
  } finally {
    progress = ''
    redraw()
  }
}
