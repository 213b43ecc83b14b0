// Files that prove a package's quotations and invoice: stored with it, listed at their columns, opened, removed.
import { html } from 'lit-html'
import { download } from '#utils/server/download'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { FILE_COLUMN_LABELS } from '#hosomuasam/constants'
import { dayFirst } from '#hosomuasam/core/dates'
import { MB } from '#hosomuasam/core/quotation-reading'
import { type ExtraFile, furtherFiles } from '#hosomuasam/documents/download'
import { parts } from '#hosomuasam/editor/parts'
import { on } from '#hosomuasam/events'
import { showDialog } from '#hosomuasam/messages'
import { henLuu, luuGoi, page } from '#hosomuasam/page'
import type { ProcurementPackage, QuotationFile, StoredFile } from '#records/procurement'
import { today } from '#utils/dates'

export const LARGEST = 20 * MB
const nhan = (column: string) => FILE_COLUMN_LABELS[column] ?? column
const labels = (column: string[], between = ', ') => column.map(nhan).join(between)

export const isPdfOrPicture = ({ type, name }: Pick<File, 'type' | 'name'>) =>
  type === 'application/pdf' || type.startsWith('image/') || /\.pdf$/i.test(name)

/** As a part of a path in the file store. */
export const storageName = (name: string) => name.replace(/[\\/#?[\]*\s]+/g, '_').slice(-100)

/** `cot`: the columns that the files document, or what gives them for each file. */
export async function dinhKemTep(files: File[], column: string[] | ((file: File, at: number) => string[])) {
  const id = page.packageId
  if (!page.package || !me.writes) return
  const kept = files
    .map((file, at) => ({ file, cot: typeof column === 'function' ? column(file, at) : column }))
    .filter(({ file }) => isPdfOrPicture(file) && file.size <= LARGEST)
  const refused = files.length - kept.length
  if (refused) showToast(`${refused} file bị bỏ: chỉ nhận PDF / ảnh, tối đa 20 MB mỗi file`, 'error')
  if (!kept.length) return
  showToast(`Đang lưu ${kept.length} file báo giá vào gói…`, 'info')
  const { uploadFile } = await import('#utils/offline/attachments')
  const stored: QuotationFile[] = []
  for (const { file, cot: columns } of kept) {
    const kieu = file.type || 'application/pdf'
    const path = `hsms/${id}/${Date.now()}-${storageName(file.name)}`
    try {
      await uploadFile(path, file.type ? file : new Blob([file], { type: kieu }))
      stored.push({ ten: file.name, path, co: file.size, kieu, cot: columns, luc: today(), boi: me.name })
    } catch (error) {
      console.error(error)
      showToast(`Không lưu được file ${file.name}: ${reasonOf(error)}`, 'error')
    }
  }
  if (!stored.length) return
  if (!page.package || page.packageId !== id)
    return showToast('Bạn đã chuyển sang gói khác trước khi lưu xong — mở lại gói trước và đính kèm lại file', 'error')
  page.package.tep_bg = [...(page.package.tep_bg ?? []), ...stored]
  henLuu()
  redraw()
  showToast(`Đã lưu ${stored.length} file vào gói (${labels([...new Set(stored.flatMap((one) => one.cot))])})`, 'info')
}

export function dsTep(column: string) {
  return (page.package?.tep_bg ?? []).flatMap((file, at) =>
    file.cot.includes(column)
      ? html`<div class="fw-normal d-flex align-items-center" style="max-width:20rem">
            <button
              type="button"
              class="btn btn-link btn-sm text-start text-truncate flex-fill m-0 px-0 py-md-0"
              data-mo-tep=${at}
              title="${file.ten} — bấm để mở (${file.boi} ${dayFirst(file.luc)})"
            >
              📄 ${file.ten}
            </button>
            ${
              me.writes
                ? html`<button
                    type="button"
                    class="btn btn-link btn-sm text-danger m-0 px-2 px-md-0 py-md-0"
                    data-bo-tep=${at}
                    data-cot=${column}
                    title=${file.cot.length > 1 ? `Gỡ khỏi ${nhan(column)} (file vẫn còn ở cột khác)` : 'Gỡ file khỏi gói'}
                    aria-label="Gỡ ${file.ten}"
                  >
                    ✕
                  </button>`
                : ''
            }
          </div>
          ${file.cot.length > 1 ? html`<div class="fw-normal small text-wrap">file chung ${labels(file.cot, '+')}</div>` : ''}`
      : [],
  )
}

async function addressOf({ path }: Pick<StoredFile, 'path'>) {
  const { getDownloadURL, ref, storage } = await import('#utils/server/files')
  return getDownloadURL(ref(storage, path))
}

/** In a tab of its own. */
export async function openStoredFile(file: Pick<StoredFile, 'path'>) {
  const tab = window.open('', '_blank') // before anything is awaited: browsers refuse it later
  if (tab) tab.opener = null
  try {
    const address = await addressOf(file)
    if (tab) tab.location.replace(new URL(address, location.href))
    else showToast('Trình duyệt chặn cửa sổ mới — cho phép rồi bấm lại', 'error')
  } catch (error) {
    tab?.close()
    showToast(`Không mở được file: ${reasonOf(error)}`, 'error')
  }
}

/** One that is gone already counts as deleted. */
export async function deleteStoredFile({ path }: Pick<StoredFile, 'path'>) {
  const { deleteObject, ref, storage } = await import('#utils/server/files')
  await deleteObject(ref(storage, path)).catch((error: { code?: string }) => {
    if (error.code !== 'storage/object-not-found') throw error
  })
}

export async function moTep(i: number) {
  const file = page.package?.tep_bg?.[i]
  if (file) await openStoredFile(file)
}

export function xoaTep(i: number, column?: string) {
  const file = page.package?.tep_bg?.[i]
  if (!file || !me.writes) return
  const others = file.cot.filter((one) => one !== column)
  if (column && others.length && others.length < file.cot.length) {
    file.cot = others
    henLuu()
    redraw()
    return showToast(`Đã gỡ ${file.ten} khỏi ${nhan(column)} — file còn ở ${labels(others)}`, 'info')
  }
  showDialog('Gỡ file báo giá', `Gỡ ${file.ten} khỏi gói? File bị xoá hẳn khỏi kho lưu trữ.`, [
    { label: 'Gỡ file', look: 'danger', run: () => void remove(file) },
    { label: 'Huỷ' },
  ])
}

/** The stored package never names a file that is gone: it lets go of it first. */
async function remove({ path, ten }: QuotationFile) {
  const id = page.packageId
  const pack = page.package
  const gone = (pack?.tep_bg ?? []).filter((one) => one.path === path)
  if (!pack || !gone.length) return
  const change = (files: QuotationFile[]) => {
    if (!page.package || page.packageId !== id) return
    page.package.tep_bg = [...(page.package.tep_bg ?? []).filter((one) => one.path !== path), ...files]
    henLuu()
    redraw()
  }
  change([])
  if (!(await luuGoi())) return change(gone) // the save has said why
  try {
    await deleteStoredFile({ path })
    showToast(`Đã gỡ ${ten} khỏi gói`, 'info')
  } catch (error) {
    change(gone)
    showToast(`Không xoá được file: ${reasonOf(error)}`, 'error')
  }
}

/** For the ZIP of the whole set. */
export async function taiTepBaoGia({ tep_bg = [] }: Pick<ProcurementPackage, 'tep_bg'>): Promise<ExtraFile[]> {
  const failed: string[] = []
  const found: ExtraFile[] = []
  for (const file of tep_bg)
    try {
      const data = new Uint8Array(await (await download(await addressOf(file))).arrayBuffer())
      // A name with a slash would open a folder of its own.
      found.push({ ten: `Bao gia/${labels(file.cot, '+')} - ${file.ten.replace(/[\\/]/g, '-')}`, data })
    } catch (error) {
      console.error(error)
      failed.push(file.ten)
    }
  if (failed.length) showToast(`Không tải được ${failed.length} file báo giá vào zip: ${failed.join(', ')}`, 'warning')
  return found
}

parts.dsTep = dsTep
furtherFiles.push(taiTepBaoGia)
on('click', '[data-mo-tep]', ({ dataset }) => moTep(Number(dataset.moTep)))
on('click', '[data-bo-tep]', ({ dataset }) => xoaTep(Number(dataset.boTep), dataset.cot))
on<HTMLInputElement>('change', '#tepHoaDon', (field) => {
  const files = [...(field.files ?? [])]
  field.value = '' // the same file can be chosen again
  void dinhKemTep(files, ['hd'])
})
