// The files behind an evidence code: attaching, looking at, downloading and detaching them.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { carbonApi } from '#nortanegreen/api/api'
import type { AttachedFile, FilePreview } from '#nortanegreen/api/contract'
import { forms } from '#nortanegreen/ui/form-kit'
import { parts } from '#nortanegreen/ui/parts'
import type { ScreenContext } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'

const KB = 1024

/** With a point, also where numbers have a comma. */
export function coTep(bytes: number | null | undefined) {
  // Covers null, undefined and zero alike.
  if (!bytes) return '0 B'
  if (bytes < KB) return `${bytes} B`
  // KB are rounded to whole numbers, so just under 1 MB reads 1024 KB. MB is the largest unit: 5
  // GB would read 5120.0 MB.
  return bytes < KB * KB ? `${(bytes / KB).toFixed(0)} KB` : `${(bytes / KB / KB).toFixed(1)} MB`
}

/**
 * An open dialog gets the message inside itself; otherwise it goes to a toast. The console keeps
 * the full error, as the user sees just the reason.
 */
const baoLoi = (error: unknown) => {
  console.error(error)
  if (forms.dangMo) forms.thongBao(reasonOf(error), 'loi')
  else showToast(reasonOf(error), 'error')
}

const taiVe = (id: number) => void carbonApi.dinhKem.mo(id).catch(baoLoi)

/**
 * Viewing and downloading need the stored file, while detaching needs only the right to edit. An
 * entry whose file is gone can therefore still be detached.
 */
function motTep(ctx: ScreenContext, file: AttachedFile, detach: (file: AttachedFile) => unknown) {
  const reason = ctx.duocSua() ? undefined : 'Không sửa được lúc này'
  return html`<li class="list-group-item">
    <div class="d-flex flex-wrap justify-content-between gap-2">
      <span style="min-width:0;flex:1 1 16rem">
        <b class="text-break">${file.ten_goc}</b> ${file.con_tep ? nothing : parts.nhan('mất tệp', 'loi')}
        <span class="d-block text-secondary"
          >${coTep(file.kich_thuoc)} ·
          ${tools.ngay(file.tao_luc)}${file.nguoi_dinh_kem ? ` · ${file.nguoi_dinh_kem}` : nothing}</span
        >
        ${file.mo_ta ? html`<span class="d-block">${file.mo_ta}</span>` : nothing}
        <span class="d-block font-monospace text-secondary" title="Mã băm SHA-256 lúc đính kèm"
          >${file.ma_bam.slice(0, 16)}…</span
        >
      </span>
      <span class="k-bar align-items-start">
        ${button('Xem', () => void xemTruocTep(ctx, file.id), {
          look: 'btn btn-sm btn-outline-secondary',
          disabled: !file.con_tep,
        })}
        ${button('Tải về', () => taiVe(file.id), { look: 'btn btn-sm btn-outline-secondary', disabled: !file.con_tep })}
        ${button('Gỡ', () => detach(file), {
          look: 'btn btn-sm btn-outline-danger',
          title: reason,
          disabled: !ctx.duocSua(),
        })}
      </span>
    </div>
  </li>`
}

/**
 * The list is fetched before the dialog opens, so a failure there shows a toast or notice and no
 * empty dialog. An id that isn't among the loaded evidence does nothing.
 */
export async function moQuanLyTep(ctx: ScreenContext, id: number) {
  const record = ctx.evidence?.find((one) => one.id === id)
  const period = ctx.duAnId!
  if (!record) return
  let files: AttachedFile[]
  try {
    files = await ctx.whileBusy(() => carbonApi.dinhKem.danhSach(period, id))
  } catch (error) {
    return baoLoi(error)
  }

  async function attach({ target }: Event) {
    const button = target as HTMLButtonElement
    // Blocks a second attachment while this one runs.
    button.disabled = true
    // Reassigns the outer variable that the dialog's body reads, so the redraw shows the new list.
    const readAgain = async () => {
      files = await carbonApi.dinhKem.danhSach(period, id)
      redraw()
    }
    try {
      const added = await carbonApi.dinhKem.them(period, id, null)
      // An empty answer means that nothing was attached: the list stays and no message appears.
      if (added.length) {
        await readAgain()
        forms.thongBao(`Đã đính kèm ${added.length} tệp`)
      }
    } catch (error) {
      baoLoi(error)
      // A failed re-read is only logged, so the line that releases the button is still reached.
      await readAgain().catch(console.warn) // those before the one that failed are attached
    }
    // Asks for the edit right again instead of simply enabling, as it may have changed while the
    // files were being attached.
    button.disabled = !ctx.duocSua()
  }

  async function detach(file: AttachedFile) {
    // The list dialog is closed before the question is asked, and it isn't reopened afterwards.
    forms.dong()
    const sure = await forms.xacNhan(
      'Gỡ chứng từ',
      `Gỡ ${file.ten_goc} khỏi mã bằng chứng ${record!.ma}? Tệp trong kho sẽ bị xóa nếu không bản ghi nào khác dùng đến.`,
      { nhanDongY: 'Gỡ chứng từ', nguyHiem: true },
    )
    try {
      // A refusal skips the deletion but still loads and draws the screen again below. A failed
      // deletion returns earlier, with the message alone.
      if (sure) await carbonApi.dinhKem.go(file.id)
    } catch (error) {
      return baoLoi(error)
    }
    await ctx.veLai()
  }

  const dialog = forms.mo({
    tieuDe: 'Chứng từ đính kèm',
    phu: record.chung_tu ? `${record.ma} · ${record.chung_tu}` : record.ma,
    rong: true,
    // A function, so each redraw reads the current list and switches between the entries and the
    // empty notice.
    than: () =>
      files.length
        ? html`<ul class="list-group">
            ${files.map((file) => motTep(ctx, file, (one) => void detach(one)))}
          </ul>`
        : parts.trong(
            'Chưa có chứng từ nào',
            'Bấm "Đính kèm tệp" để thêm hóa đơn, phiếu xuất kho, COA/SDS hoặc ảnh chụp.',
          ),
    nut: [
      { nhan: 'Đính kèm tệp…', kieu: 'chinh', id: 'dk-them' },
      { nhan: 'Đóng', id: 'ht-dong' },
    ],
  })
  const button = dialog.querySelector<HTMLButtonElement>('#dk-them')!
  // The button belongs to the dialog and not to the body template, so its state and its handler
  // are set by hand.
  button.disabled = !ctx.duocSua()
  button.addEventListener('click', (event) => void attach(event))
}

/** A base64 data URL as the file that it stands for. */
export function sangBlob(address: string) {
  // Base64 has no commas, so the split gives exactly the head and the data. An address without a
  // comma yields an empty body and thus an empty file.
  const [head = '', body = ''] = address.split(',')
  // From "data:application/pdf;base64" the slice leaves "application/pdf;base64", and the part
  // before the semicolon is the type.
  const type = head.slice('data:'.length).split(';')[0]
  // atob gives one character per byte, with codes from 0 to 255, so each fits one array element.
  // Passing the string itself to Blob would encode it as UTF-8 and change every byte above 127.
  return new Blob([Uint8Array.from(atob(body), (sign) => sign.codePointAt(0)!)], { type })
}

/**
 * The address is used for PDF alone; images take their content directly as the source, and
 * whatever is left is shown as text.
 */
function noiDung({ kieu, noi_dung, ten_goc }: FilePreview, address: string) {
  if (kieu === 'pdf')
    return html`<object data=${address} type="application/pdf" style="width:100%;height:66vh">
      Không hiển thị được PDF trong cửa sổ; hãy mở bằng ứng dụng ngoài.
    </object>`
  if (kieu === 'anh')
    return html`<img src=${noi_dung} alt=${ten_goc} class="d-block mx-auto" style="max-width:100%;max-height:64vh" />`
  // The HTML parser drops a line break right after the opening pre tag, so the one here adds no
  // blank line before the text.
  return html`<pre class="border rounded p-3 mb-0 text-break" style="max-height:64vh;white-space:pre-wrap">
${noi_dung}</pre>`
}

const DA_SUA = html`<b>Nội dung tệp khác với lúc đính kèm.</b> Mã băm SHA-256 không còn khớp, nghĩa là tệp trong kho đã
  bị thay đổi. Đính kèm lại bản đúng trước khi nộp hồ sơ.`

/**
 * Three outcomes: content with a matching hash, content under a warning that it has changed, or
 * just the reason why it can't be shown. Downloading is offered in each of them.
 */
async function xemTruocTep(ctx: ScreenContext, id: number) {
  let found: FilePreview
  try {
    found = await ctx.whileBusy(() => carbonApi.dinhKem.xemTruoc(id))
  } catch (error) {
    return baoLoi(error)
  }
  const { xem_duoc, kieu, nguyen_ven, ten_goc, ly_do } = found
  // Viewers do not show PDF files from data URLs.
  const address = xem_duoc && kieu === 'pdf' ? URL.createObjectURL(sangBlob(found.noi_dung)) : ''
  forms.mo({
    tieuDe: ten_goc,
    phu: nguyen_ven ? 'Mã băm khớp bản đã đính kèm' : '',
    rong: true,
    than: xem_duoc
      ? html`${nguyen_ven ? nothing : parts.ghiChu(DA_SUA, 'loi')}${noiDung(found, address)}`
      : parts.ghiChu(html`${ly_do} Bấm <b>Tải chứng từ về</b> rồi mở bằng ứng dụng trên máy bạn.`, 'canh-bao'),
    nut: [
      { nhan: 'Tải chứng từ về', id: 'xt-tai' },
      { nhan: 'Đóng', id: 'ht-dong' },
    ],
    // The button exists only once the dialog is open, so its handler can't be attached earlier.
    sauKhiMo: (dialog) => dialog.querySelector('#xt-tai')!.addEventListener('click', () => taiVe(id)),
    // An object URL keeps its data in memory until it is revoked. Closing is the earliest moment,
    // because the viewer reads from it while open; other kinds have an empty address and nothing
    // to release.
    khiDong: () => address && URL.revokeObjectURL(address),
  })
}
