// The files of signed copies: uploaded, opened, removed, merged into one PDF, and in the ZIP of the whole set.
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { html } from 'lit-html'
import { button } from '#components/button'
import { showToast } from '#components/toast'
import { DATED_DOCUMENTS } from '#hosomuasam/constants'
import { everyDocument, type PackageDocument, vanBanCuaGoi } from '#hosomuasam/core/document-sets'
import { signedCopyOf } from '#hosomuasam/core/signed-status'
import type { ExtraFile } from '#hosomuasam/documents/download'
import { ghepPdf, whileButtonBusy } from '#hosomuasam/documents/merge-pdf'
import { showDialog } from '#hosomuasam/messages'
import { latestPackage } from '#hosomuasam/packages/open-package'
import { henLuu, luuGoi, page } from '#hosomuasam/page'
import { LARGEST, isPdfOrPicture, openStoredFile, storageName, deleteStoredFile } from '#hosomuasam/quotations/files'
import type { EOfficeDocument, ProcurementPackage, SignedCopy, StoredFile } from '#records/procurement'
import { today } from '#utils/dates'
import { saveFile } from '#utils/papers/save-file'
import { phanTichDaKy } from './read'

const documentOf = (template: string) =>
  page.package && vanBanCuaGoi(page.package).find((paper) => paper.template === template)

const forget = (files: StoredFile[]) =>
  Promise.all(files.map((file) => deleteStoredFile(file).catch((error: unknown) => console.error(file.path, error))))

/** `eoffice`: the document there that the file came from. False when nothing was stored. */
export async function taiBanKy(template: string, files: File[], eoffice?: EOfficeDocument): Promise<boolean> {
  const id = page.packageId
  const paper = documentOf(template)
  if (!page.package || !paper || !me.writes) return false
  const kept = files.filter((file) => isPdfOrPicture(file) && file.size <= LARGEST)
  const refused = files.length - kept.length
  if (refused) showToast(`${refused} file bị bỏ: chỉ nhận PDF / ảnh, tối đa 20 MB mỗi file`, 'error')
  if (!kept.length) return false
  const before = signedCopyOf(page.package, template)
  if (before) {
    const names = before.tep.map(({ ten }) => ten).join(', ')
    const text = `“${paper.name}” đã có bản ký (${names}). Thay bằng ${kept.length} file mới?`
    if (!(await ask({ title: 'Thay bản ký', text, yes: 'Thay bản ký', no: 'Giữ bản cũ' }))) return false
  }
  showToast(`Đang lưu bản ký “${paper.name}”…`, 'info')
  const { uploadFile } = await import('#utils/offline/attachments')
  const stored: StoredFile[] = []
  for (const [at, file] of kept.entries()) {
    const kieu = file.type || 'application/pdf'
    // Files of one name in one moment are still two.
    const path = `hsms/${id}/ky-${template}-${Date.now() + at}-${storageName(file.name).slice(-80)}`
    try {
      await uploadFile(path, file.type ? file : new Blob([file], { type: kieu }))
      stored.push({ ten: file.name, path, co: file.size, kieu })
    } catch (error) {
      console.error(error)
      showToast(`Không lưu được file ${file.name}: ${reasonOf(error)}`, 'error')
    }
  }
  if (stored.length < kept.length) {
    await forget(stored)
    return false
  }
  if (!page.package || page.packageId !== id) {
    showToast('Bạn đã chuyển sang gói khác trước khi lưu xong — mở lại gói và tải bản ký lại', 'error')
    await forget(stored)
    return false
  }
  const replaced = signedCopyOf(page.package, template)
  const put = (copy: SignedCopy) => {
    if (!page.package || page.packageId !== id) return
    page.package.da_ky = { ...page.package.da_ky, [template]: copy }
    henLuu()
    redraw()
  }
  put({ tep: stored, luc: today(), boi: me.name, ...(eoffice && { eoffice }) })
  // The stored package names the old files until it is saved, and one that has been paid keeps them.
  if (replaced && !(await luuGoi())) {
    put(replaced) // the save has said why
    await forget(stored)
    return false
  }
  if (replaced) void forget(replaced.tep)
  void phanTichDaKy(template, kept)
  return true
}

export function moBanKy(template: string) {
  const [paper, copy] = [documentOf(template), page.package && signedCopyOf(page.package, template)]
  if (!paper || !copy) return
  if (copy.tep.length === 1) return openStoredFile(copy.tep[0]!)
  showDialog(
    `Bản ký — ${paper.name}`,
    html`<div class="d-grid gap-2">
      ${copy.tep.map((file) =>
        button(`📄 ${file.ten}`, () => openStoredFile(file), {
          look: 'btn btn-outline-secondary text-start text-break',
        }),
      )}
    </div>`,
    [{ label: 'Đóng' }],
  )
}

export function xoaBanKy(template: string) {
  const [paper, copy] = [documentOf(template), page.package && signedCopyOf(page.package, template)]
  if (!paper || !copy || !me.writes) return
  showDialog(
    'Gỡ bản ký',
    `Gỡ bản ký ${paper.number} ${paper.name} (${copy.tep.length} file) khỏi bộ hồ sơ đã ký? File bị xoá hẳn khỏi kho lưu trữ; dữ liệu gói đã sửa theo bản ký giữ nguyên.`,
    [{ label: 'Gỡ bản ký', look: 'danger', run: () => void remove(template, copy) }, { label: 'Huỷ' }],
  )
}

/** The stored package never names a file that is gone: it lets go of them first. */
async function remove(template: string, copy: SignedCopy) {
  const id = page.packageId
  const put = (back?: SignedCopy) => {
    if (!page.package || page.packageId !== id) return
    const { [template]: _, ...others } = page.package.da_ky
    page.package.da_ky = back ? { ...others, [template]: back } : others
    henLuu()
    redraw()
  }
  put()
  if (!(await luuGoi())) return put(copy) // the save has said why
  try {
    for (const file of copy.tep) await deleteStoredFile(file)
  } catch (error) {
    put(copy)
    showToast(`Không xoá được file: ${reasonOf(error)}`, 'error')
  }
}

// ---- all signed copies together

/** As the documents follow one another in the procedure. */
function thuTuDaKy(pack: ProcurementPackage): { vb: PackageDocument; tep: StoredFile[] }[] {
  const place = ({ dayCode }: PackageDocument) => DATED_DOCUMENTS.findIndex(([code]) => code === dayCode)
  return everyDocument(pack)
    .flatMap((vb) => {
      const copy = signedCopyOf(pack, vb.template)
      return copy ? [{ vb, tep: copy.tep }] : []
    })
    .sort((a, b) => place(a.vb) - place(b.vb))
}

const plain = (name: string) => name.replace(/[\\/:*?"<>|]/g, '-')

export async function xuatBoDaKy(button: HTMLButtonElement) {
  if (!page.package) return
  if (!thuTuDaKy(page.package).length) return showToast('Chưa có bản ký nào — bấm 📎 Bản ký ở từng văn bản', 'error')
  try {
    await whileButtonBusy(button, async () => {
      const pack = await latestPackage()
      const copies = thuTuDaKy(pack)
      const missing = vanBanCuaGoi(pack).filter(({ dayCode, template }) => dayCode && !signedCopyOf(pack, template))
      const name = pack.ten_goi.trim()
      const { merged, failed } = await ghepPdf(
        copies.flatMap(({ tep }) => tep),
        button,
      )
      merged.setTitle(`Hồ sơ đã ký — ${name}`)
      const content = (await merged.save()) as Uint8Array<ArrayBuffer>
      saveFile(`Ho so da ky - ${plain(name).slice(0, 80) || 'goi thau'}.pdf`, content, 'application/pdf')
      showToast(
        `Đã ghép ${copies.length} văn bản đã ký (${merged.getPageCount()} trang).` +
          (failed.length ? ` Không ghép được: ${failed.join(', ')}.` : '') +
          (missing.length ? ` Còn thiếu bản ký: ${missing.map(({ number }) => number).join(', ')}.` : ''),
        failed.length || missing.length ? 'warning' : 'info',
      )
    })
  } catch (error) {
    console.error(error)
    showToast(`Không ghép được bộ hồ sơ đã ký: ${reasonOf(error)}`, 'error')
  }
}

/** For the ZIP of the whole set. */
export async function taiTepDaKy(pack: ProcurementPackage): Promise<ExtraFile[]> {
  const { getBytes, ref, storage } = await import('#utils/server/files')
  const failed: string[] = []
  const found: ExtraFile[] = []
  for (const { vb, tep } of thuTuDaKy(pack))
    for (const [at, { ten, path }] of tep.entries()) {
      const number = tep.length > 1 ? ` (${at + 1})` : ''
      const extension = /\.[a-z\d]{2,5}$/i.exec(ten)?.[0] ?? '.pdf'
      try {
        const data = new Uint8Array(await getBytes(ref(storage, path)))
        found.push({ ten: `Da ky/${vb.number} - ${plain(vb.name)}${number}${extension}`, data })
      } catch (error) {
        console.error(error)
        failed.push(ten)
      }
    }
  if (failed.length) showToast(`Không tải được ${failed.length} bản ký vào zip: ${failed.join(', ')}`, 'warning')
  return found
}
