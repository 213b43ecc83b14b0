// The dossier for the verifier: its workbook, the Word reports and the change log, one by one or all at once.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { reasonOf } from '#utils/reason'
import { redraw, typed } from '#components/screens'
import { carbonApi } from '#nortanegreen/api/api'
import type { ListedProduct } from '#nortanegreen/api/contract'
import { parts } from '#nortanegreen/ui/parts'
import { addToModule, type Screen, type ScreenContext } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'

/** What the last export came to, and of which period. */
const bao = { ketQua: null as unknown, ky: null as number | null }
/**
 * Only stores the notice in the shared result. Drawing is left to the caller, so a path that ends
 * here must still call redraw.
 */
const baoLoi = (content: unknown) => (bao.ketQua = parts.ghiChu(content, 'loi'))

/**
 * A folder or download that can't be opened replaces the success message with the reason. The
 * redraw runs in both cases, because the catch has already turned a failure into a notice.
 */
function moTep(file: string) {
  carbonApi.tep
    .moThuMuc(file)
    .catch((error: unknown) => baoLoi(reasonOf(error)))
    .finally(redraw)
}

/**
 * The file is optional: an export that produced an empty list passes files[0], which is undefined,
 * and the message then appears without a button. The content may be plain text or a template, as
 * both fit into the span.
 */
const baoDat = (content: unknown, file?: string) =>
  (bao.ketQua = html`<div class="alert alert-success k-bar align-items-center">
    <span class="text-break" style="flex:1 1 16rem">${content}</span>
    ${
      file
        ? button(carbonApi.LA_WEB ? 'Tải kết quả về' : 'Mở thư mục', () => moTep(file), {
            look: 'btn btn-sm btn-outline-secondary',
            id: 'nut-mo-tm',
          })
        : nothing
    }
  </div>`)

const tep = (name: string) => html`<span class="font-monospace">${name}</span>`
/**
 * Falls back to an empty name when no company is loaded or it has no contact person, so the API
 * gets a string in either case.
 */
const nguoiLap = (ctx: ScreenContext) => ({ nguoi_lap: ctx.doanhNghiep?.nguoi_lien_he ?? '' })

/** Asks where to, holds the page, and says what came of it. */
async function xuat(ctx: ScreenContext, work: (period: number, target: string) => Promise<unknown>) {
  // The target is asked for before anything is touched. An empty answer leaves at once, and the
  // message of the previous export stays on the page.
  const target = await carbonApi.tep.chonThuMucXuat()
  if (!target) return
  // From here on the old message no longer holds, so it is dropped before the work starts and
  // can't be mistaken for the outcome of this run.
  bao.ketQua = null
  try {
    // The work reports its own success through baoDat; a rejection skips that and lands in the
    // catch below. The period is asserted, so a period must be open before an export can be
    // pressed.
    await ctx.whileBusy(() => work(ctx.duAnId!, target))
  } catch (error) {
    console.error(error)
    baoLoi(`Xuất thất bại: ${reasonOf(error)}`)
  }
  // Reached after success and failure alike, since the catch doesn't rethrow. Without it the new
  // message would wait for some other redraw.
  redraw()
}

const xuatWorkbook = (ctx: ScreenContext) =>
  xuat(ctx, async (period, target) => {
    const file = await carbonApi.xuat.workbook(period, target)
    baoDat(html`Đã xuất workbook: ${tep(file)}`, file)
  })
const xuatBaoCao = (ctx: ScreenContext) =>
  xuat(ctx, async (period, target) => {
    // The choice is read from the page only now, after the target was named. The option for all
    // products has an empty value, which becomes null, the same argument that the whole dossier
    // passes.
    const files = await carbonApi.xuat.baoCao(period, target, typed('chon-sp-bc') || null, nguoiLap(ctx))
    baoDat(`Đã xuất ${files.length} báo cáo Word vào ${target}`, files[0])
  })
const xuatPdf = (ctx: ScreenContext) =>
  xuat(ctx, async (period, target) => {
    // The assertion on pdf holds because the button leading here is drawn only when coPdf is true.
    const files = await carbonApi.xuat.pdf!(period, target, typed('chon-sp-pdf') || null, nguoiLap(ctx))
    baoDat(`Đã xuất ${files.length} báo cáo PDF vào ${target}`, files[0])
  })
const xuatNhatKy = (ctx: ScreenContext) =>
  xuat(ctx, async (period, target) => {
    const { so_muc, tep: file } = await carbonApi.xuat.nhatKy(period, target)
    baoDat(html`Đã xuất nhật ký ${tools.so(so_muc)} mục vào ${tep(file)}`, file)
  })
/**
 * Both are needed: the system must report the ability and the API must have the method. The PDF
 * card and the whole dossier both decide by this, so they can't disagree.
 */
const coPdf = (ctx: ScreenContext) => !!ctx.heThong?.kha_nang.xuat_pdf && !!carbonApi.xuat.pdf

const xuatTatCa = (ctx: ScreenContext) =>
  xuat(ctx, async (period, target) => {
    // The parts run one after another and the first rejection ends the run: if the Word reports
    // fail, neither PDF nor log is started. Files written by earlier steps aren't removed here,
    // and no success is reported.
    const workbook = await carbonApi.xuat.workbook(period, target)
    const word = await carbonApi.xuat.baoCao(period, target, null, nguoiLap(ctx))
    // Null means that PDF was not attempted and leaves it out of the message. An empty list is
    // truthy, so it would still be told as 0 reports.
    const pdf = coPdf(ctx) ? await carbonApi.xuat.pdf!(period, target, null, nguoiLap(ctx)) : null
    const { so_muc } = await carbonApi.xuat.nhatKy(period, target)
    baoDat(
      `Đã xuất bộ hồ sơ đầy đủ: 1 workbook thẩm tra, ${word.length} báo cáo Word${
        pdf ? `, ${pdf.length} báo cáo PDF` : ''
      } và nhật ký ${tools.so(so_muc)} mục.`,
      workbook,
    )
  })

const nut = (id: string, label: string, press: () => unknown, look = 'btn btn-outline-secondary') =>
  html`<button type="button" class=${look} id=${id} @click=${press}>${label}</button>`

/**
 * The id must match the one that the export reads with typed: chon-sp-bc for Word, chon-sp-pdf for
 * PDF.
 */
const chonSanPham = (id: string, products: readonly ListedProduct[]) =>
  html`<label class="d-block mb-3"
    ><span class="form-label d-block">Sản phẩm</span
    ><select class="form-select" id=${id}>
      <option value="">Tất cả sản phẩm, mỗi sản phẩm một báo cáo</option>
      ${products.map(({ ma, nhan }) => html`<option value=${ma}>${nhan}</option>`)}
    </select></label
  >`

const muc = (title: string, body: unknown) => html`<div class="col-md-6">${parts.the(title, body)}</div>`

export const xuatHoSo: Screen = {
  async nap(ctx) {
    ctx.products = await carbonApi.danhMuc.sanPham(ctx.duAnId!)
    // The result lives outside the screen and so survives leaving it and coming back. It is
    // cleared only when the period differs: a message from 2024 disappears on loading 2025, while
    // reloading 2025 keeps its own.
    if (bao.ky !== ctx.duAnId) Object.assign(bao, { ketQua: null, ky: ctx.duAnId })
  },
  ve(ctx) {
    // Before the products are loaded the lists hold just the option for all products.
    const products = ctx.products ?? []
    return html`${parts.the(
        'Bộ hồ sơ thẩm tra',
        html`<p>
            Workbook thẩm tra, báo cáo Word của từng sản phẩm và nhật ký thay đổi, tính lại từ số liệu đang có của kỳ.
          </p>
          ${nut('nut-xuat-tat-ca', 'Xuất toàn bộ hồ sơ', () => void xuatTatCa(ctx), 'btn btn-primary')}`,
      )}
      <div id="ket-qua-xuat" role="status">${bao.ketQua}</div>
      <div class="row">
        ${muc(
          'Workbook thẩm tra',
          html`<p>
              Kết quả, dữ liệu nguồn, hệ số, vết kiểm toán từng dòng, kiểm tra chất lượng, rà soát và bằng chứng, mỗi
              phần một sheet.
            </p>
            ${nut('nut-xuat-wb', 'Xuất workbook', () => void xuatWorkbook(ctx))}`,
        )}
        ${muc(
          'Báo cáo Word',
          html`${chonSanPham('chon-sp-bc', products)}
          ${nut('nut-xuat-bc', 'Xuất báo cáo Word', () => void xuatBaoCao(ctx))}`,
        )}
        ${muc(
          'Báo cáo PDF',
          coPdf(ctx)
            ? html`${chonSanPham('chon-sp-pdf', products)}
              ${nut('nut-xuat-pdf', 'Xuất báo cáo PDF', () => void xuatPdf(ctx))}`
            : html`<p class="mb-0">
                Xuất báo cáo Word, mở tệp bằng phần mềm soạn thảo trên máy bạn, rồi chọn Lưu thành PDF (Save as PDF).
              </p>`,
        )}
        ${muc(
          'Nhật ký thay đổi',
          html`<p>Ai đã đổi gì, lúc nào, kèm giá trị trước và sau.</p>
            ${nut('nut-xuat-nk', 'Xuất nhật ký', () => void xuatNhatKy(ctx))}`,
        )}
      </div>`
  },
}

// Runs on import, so loading this module is what registers the screen.
addToModule('MH_IO', { xuatHoSo })
