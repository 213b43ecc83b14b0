// Inventory lines from a spreadsheet in three steps: the file, its columns, and what each row would become.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { keyed } from 'lit-html/directives/keyed.js'
import { choices } from '#components/choices'
import { reasonOf } from '#utils/reason'
import { drawNow, redraw, typed } from '#components/screens'
import { carbonApi } from '#nortanegreen/api/api'
import type { ImportAnalysis, ImportField, ImportFile, ImportSheet } from '#nortanegreen/api/contract'
import { parts } from '#nortanegreen/ui/parts'
import { addToModule, type Screen, type ScreenContext } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'
import { areas } from '#records/factories'
import { showNumber } from '#utils/numbers'
import { unaccented } from '#utils/text'

/**
 * State of one import, held in ctx.nhap while the screen moves through its steps. Choosing a file
 * creates it, step 2 fills in the mapping, the analysis adds the class, the source name and its
 * result, and writing reads the last two back. Another file replaces the whole object, so nothing
 * of the earlier mapping or analysis can leak into it.
 */
interface NhapExcel {
  tep: ImportFile
  cauTruc: { sheet: ImportSheet[] }
  sheetChon?: string
  anhXa?: Record<string, number>
  /** The sheet that the mapping belongs to. */
  anhXaCua?: string
  /**
   * Null until an analysis succeeds, and null again after a failed one or a change of sheet. Step
   * 3 is drawn from this value alone.
   */
  phanTich: ImportAnalysis | null
  lop?: string
  /**
   * The source name as it stood when the rows were analysed. Writing uses this value, so text
   * typed into the field afterwards has no effect until the next analysis.
   */
  nguonImport?: string
}

declare module '#nortanegreen/ui/screen' {
  interface ScreenContext {
    nhap?: NhapExcel
    truongDich?: ImportField[]
    maSanPham?: string[]
    /** Lines that an import has brought, by its source. */
    daNhap?: Map<string, number>
    /** The sources that have brought a line, '' for one that was typed, by what it says. */
    dongDaCo?: Map<string, Set<string>>
  }
}

const LOP_NHAP = [
  { value: 'NM_NGUON', label: 'Nhà máy – gắn trực tiếp theo sản phẩm' },
  { value: 'NM_DUNG_CHUNG', label: 'Nhà máy – dùng chung, phân bổ tại địa điểm' },
  { value: 'NT_VAT_TU', label: 'Nông trường – vật tư (phân bổ toàn hệ)' },
  { value: 'NT_HOAT_DONG', label: 'Nông trường – hoạt động (phân bổ toàn hệ)' },
]
/**
 * Classes missing here, which are the two NT_ ones, fall back to KHOI_LUONG in phanTich. A new
 * class in LOP_NHAP needs an entry here if that rule does not suit it.
 */
const QUY_TAC: Record<string, string> = { NM_NGUON: 'TRUC_TIEP', NM_DUNG_CHUNG: 'KHOI_LUONG_THEO_DIA_DIEM' }

/** More rows make old computers slow; all are written. */
const MAX_SHOWN = 500

/**
 * Splits at both kinds of slash, so "C:\data\LCI.xlsx" and "/data/LCI.xlsx" both give "LCI.xlsx".
 * A path without slashes comes back whole.
 */
const tenTep = (path: unknown) => String(path).split(/[\\/]/).at(-1)!

/**
 * A sheet replaces what it brought itself, not what came from the sheet before. Older imports bear the file's name alone, and
 * "LCI (1).xlsx" is "LCI.xlsx" downloaded again, often with corrections.
 */
function tenNguon(ctx: ScreenContext, { tep, cauTruc }: NhapExcel, sheet: ImportSheet) {
  // An accented letter can be stored as one character or as a letter with marks. NFC settles on
  // one form, the same that phanTich gives the name it keeps, so that equal names compare as
  // equal.
  const name = tenTep(tep).normalize('NFC')
  // The number goes only when it stands directly before the extension: "LCI (2) final.xlsx" stays
  // as it is. The lookahead leaves the extension in place.
  const first = name.replace(/ ?\(\d+\)(?=\.\w+$)/, '')
  const ofSheet = (file: string) => `${file} · ${sheet.ten}`.normalize('NFC')
  // The order matters: the exact file name comes before the one without its number, and the first
  // source that this period already has wins. With "LCI.xlsx · A" in the period, sheet A of "LCI
  // (1).xlsx" fails the first three tries and matches the fourth, so it takes over the old source
  // name.
  const known = [name, ofSheet(name), first, ofSheet(first)].find((source) => ctx.daNhap?.has(source))
  return known ?? (cauTruc.sheet.length > 1 ? ofSheet(name) : name)
}

/** What the last try of each step said; gone when the screen is opened again. */
const loi = { doc: '', phanTich: '' }
/** `ky`: the period into which it went. */
let ketQuaGhi: { ky: unknown; noiDung: string; kieu: 'loi' | 'canh-bao' | ''; xong: boolean } | null = null

/**
 * A cancelled choice leaves the current import untouched. So does a file that cannot be read:
 * ctx.nhap is assigned after the reading has succeeded, and the error appears above the import
 * that was there before.
 */
async function chonTep(ctx: ScreenContext) {
  const file = await carbonApi.tep.chonTepNhap()
  if (!file) return
  loi.doc = ''
  try {
    const cauTruc = await ctx.whileBusy(() => carbonApi.nhap.docCauTruc(file))
    // A workbook without sheets leaves sheetChon undefined; veBuoc2 then shows a warning in place
    // of the mapping.
    ctx.nhap = { tep: file, cauTruc, sheetChon: cauTruc.sheet[0]?.ten, phanTich: null }
    loi.phanTich = ''
    // A finished write disables the write button in step 3, so its result has to go before a new
    // file can be written.
    ketQuaGhi = null
  } catch (error) {
    loi.doc = `Không đọc được tệp: ${reasonOf(error)}`
  }
  redraw()
}

/**
 * Takes class, default site and source name from the fields of step 2, so that step must be on the
 * page. The mapping comes from the imported object, which the column selects keep up to date.
 */
async function phanTich(ctx: ScreenContext, imported: NhapExcel, sheet: ImportSheet) {
  const lop = (imported.lop = typed('chon-lop'))
  // An emptied field falls back to the suggested name, so the rows do not go out without a source.
  // Step 3 looks up the same stored name to tell how many lines it would replace.
  imported.nguonImport = (typed('nguon-import') || tenNguon(ctx, imported, sheet)).normalize('NFC')
  try {
    imported.phanTich = await ctx.whileBusy(() =>
      carbonApi.nhap.phanTich(imported.tep, {
        sheet: sheet.ten,
        dong_tieu_de: sheet.dong_tieu_de,
        anh_xa: imported.anhXa!,
        lop,
        quy_tac_phan_bo: QUY_TAC[lop] ?? 'KHOI_LUONG',
        dia_diem_mac_dinh: typed('dia-diem-md') || null,
        ma_san_pham: ctx.maSanPham ?? [],
      }),
    )
    loi.phanTich = ''
  } catch (error) {
    // Drops the result of an earlier analysis, which no longer belongs to the settings that were
    // just tried.
    imported.phanTich = null
    loi.phanTich = `Không phân tích được: ${reasonOf(error)}`
  }
  // Whatever was written before belongs to the earlier analysis. Clearing it enables the write
  // button again and brings back the warnings of step 3 that a finished write hides.
  ketQuaGhi = null
  // The new step 3 has to be on the page before the scroll below, which would otherwise aim at the
  // old content of the block.
  drawNow()
  document.getElementById('khu-buoc3')?.scrollIntoView({ behavior: 'smooth', block: 'start' })
}

/**
 * One entry for each amount that was kept, with the file's own amount behind it, as in "Gas 12
 * (tệp: 10)". An amount that showNumber renders as empty text is spelled out as "để trống".
 */
const keptAmounts = (kept: NonNullable<Awaited<ReturnType<typeof carbonApi.nhap.ghi>>['giu_so_luong']>) =>
  kept
    .map(
      ({ ten_vat_tu, so_luong, theo_tep }) =>
        `${ten_vat_tu} ${showNumber(so_luong) || 'để trống'} (tệp: ${showNumber(theo_tep) || 'để trống'})`,
    )
    .join('; ')

/**
 * Sends the analysed rows as they are and turns the server's report into one message. It does not
 * throw on failure: both outcomes end in ketQuaGhi, which step 3 draws.
 */
async function ghi(ctx: ScreenContext, { phanTich, nguonImport }: NhapExcel) {
  const thay_the = (document.getElementById('thay-the') as HTMLInputElement).checked
  // Fixed before the wait, so that the message stays tied to the period that was written even if
  // another one is chosen meanwhile. On the next load nap compares the two.
  const ky = ctx.duAnId
  try {
    const report = await ctx.whileBusy(() =>
      carbonApi.nhap.ghi(ky!, phanTich!.dong, { nguon_import: nguonImport!, thay_the, nguoi: 'app' }),
    )
    const { dia_diem_moi: sites, san_pham_thieu: missing } = report
    // Sentences that do not apply come out as 0 or undefined and are filtered out when the message
    // is joined. Within this block the name parts hides the imported UI kit.
    const parts = [
      `Đã ghi ${report.da_them} dòng.`,
      sites.length && `Tạo mới ${sites.length} địa điểm: ${sites.join(', ')}.`,
      missing.length &&
        `Lưu ý: ${missing.length} mã sản phẩm không khớp danh mục (${missing.join(', ')}); các dòng đó chưa gắn được sản phẩm.`,
      report.giu_sua_tay &&
        `${report.giu_sua_tay} dòng giữ phần đã sửa tay từ lần nhập trước (mã hệ số, bằng chứng, phân bổ…).`,
      report.giu_so_luong?.length && `Số lượng đã sửa tay được giữ: ${keptAmounts(report.giu_so_luong)}.`,
      'Bấm "Tính lại" trên thanh trên để cập nhật kết quả CFP.',
    ]
    ketQuaGhi = { ky, noiDung: parts.filter(Boolean).join(' '), kieu: missing.length ? 'canh-bao' : '', xong: true }
  } catch (error) {
    // With xong false the write button stays enabled, so the same analysis can be sent again.
    ketQuaGhi = { ky, noiDung: `Ghi thất bại: ${reasonOf(error)}`, kieu: 'loi', xong: false }
  }
  redraw()
}

function veBuoc2(ctx: ScreenContext, imported: NhapExcel) {
  const { sheet: sheets } = imported.cauTruc
  // A chosen name that the workbook does not have falls back to the first sheet.
  const sheet = sheets.find(({ ten }) => ten === imported.sheetChon) ?? sheets[0]
  if (!sheet) return parts.ghiChu('Tệp không có sheet nào đọc được.', 'canh-bao')
  // Runs once for each choice of sheet, not on each redraw, which would undo the columns that the
  // user has picked. The suggestions are copied because the selects change the mapping in place;
  // coming back to a sheet thus starts from its untouched suggestions.
  if (imported.anhXaCua !== sheet.ten) Object.assign(imported, { anhXa: { ...sheet.goi_y }, anhXaCua: sheet.ten })
  const anhXa = imported.anhXa!
  // Select values are text, so the index goes out as a string and comes back through Number.
  // Column 0 survives this: "0" is a non-empty string and passes the check in the change handler,
  // while the empty choice removes the field from the mapping.
  const columns = sheet.cot.map(({ chi_so, chu_cai, tieu_de }) => ({
    value: String(chi_so),
    label: `${chu_cai} · ${tieu_de}`,
  }))
  // The key is the sheet object itself. Redraws for the same sheet keep the elements and what was
  // typed into them; a different object rebuilds the block, including the class, the default site
  // and the source name.
  return keyed(
    sheet, // another sheet or file begins with its own suggestions
    parts.the(
      'Bước 2 — Ánh xạ cột',
      html`<label class="d-block mb-3"
          ><span class="form-label">Sheet nguồn</span
          ><select
            class="form-select"
            id="chon-sheet"
            @change=${({ target }: Event) => {
              Object.assign(imported, {
                sheetChon: (target as HTMLSelectElement).value,
                anhXaCua: undefined,
                phanTich: null,
              })
              loi.phanTich = ''
              redraw()
            }}
          >
            ${choices(
              sheets.map(({ ten }) => ten),
              sheet.ten,
            )}
          </select></label
        >
        ${parts.ghiChu(
          `Sheet ${sheet.ten}: ${sheet.so_dong} dòng, dòng tiêu đề nhận được là dòng ${sheet.dong_tieu_de ?? '?'}. Hệ thống đã gợi ý sẵn ánh xạ theo tên cột; hãy kiểm tra lại trước khi phân tích.`,
        )}
        <div class="row g-3">
          <div class="col-12 col-lg-6 k-scroll">
            <table class="table k-table k-edit">
              <thead>
                <tr>
                  <th>Trường dữ liệu</th>
                  <th>Cột trong tệp</th>
                </tr>
              </thead>
              <tbody>
                ${ctx.truongDich?.map(
                  ({ ma, nhan, bat_buoc }) =>
                    html`<tr>
                      <td>${nhan} ${bat_buoc ? parts.nhan('bắt buộc', 'loi') : nothing}</td>
                      <td>
                        <select
                          class="form-select form-select-sm chon-cot"
                          data-truong=${ma}
                          aria-label=${`Cột cho ${nhan}`}
                          @change=${({ target }: Event) => {
                            const { value } = target as HTMLSelectElement
                            if (value) anhXa[ma] = Number(value)
                            else delete anhXa[ma]
                            redraw()
                          }}
                        >
                          ${choices(columns, String(anhXa[ma] ?? ''), '— không dùng —')}
                        </select>
                      </td>
                    </tr>`,
                )}
              </tbody>
            </table>
          </div>
          <div class="col-12 col-lg-6 d-grid gap-3 align-content-start">
            <label
              ><span class="form-label">Lớp dữ liệu gán cho toàn bộ dòng nhập</span
              ><select class="form-select" id="chon-lop">
                ${choices(LOP_NHAP)}
              </select></label
            >
            <label
              ><span class="form-label">Địa điểm mặc định khi cột địa điểm để trống</span
              ><input
                class="form-control"
                id="dia-diem-md"
                autocomplete="off"
                placeholder=${`ví dụ: Nhà máy ${areas.A01}`}
            /></label>
            <label
              ><span class="form-label">Đánh dấu nguồn nhập (để nhập lại không bị nhân đôi)</span
              ><input
                class="form-control"
                id="nguon-import"
                autocomplete="off"
                .defaultValue=${tenNguon(ctx, imported, sheet).normalize('NFC')}
            /></label>
            <div>
              ${button('Phân tích dữ liệu', () => void phanTich(ctx, imported, sheet), {
                look: 'btn btn-primary',
                id: 'nut-phan-tich',
              })}
            </div>
          </div>
        </div>
        <h3 class="h6 mt-3">Xem trước dữ liệu</h3>
        ${parts.bang(
          sheet.cot.map(({ chu_cai, tieu_de }) => ({
            nhan: `${chu_cai} · ${tieu_de}`,
            lay: (row: Record<string, unknown>) => String(row[chu_cai] ?? '').slice(0, 40),
          })),
          sheet.xem_truoc,
          { thap: true },
        )}`,
    ),
  )
}

/**
 * Makes the key by which lines count as identical, regardless of accents. Both callers must pass
 * site, product, material, unit and amount in this same order, or nothing would match.
 */
const dauDong = (...what: unknown[]) => what.map(unaccented).join('|')

/** The same workbook downloaded again is called "LCI (1).xlsx": as a source of its own it would count everything twice. */
function daCoNguonKhac(ctx: ScreenContext, { nguonImport }: NhapExcel, lines: ImportAnalysis['dong']) {
  const found = lines.flatMap((line) => {
    const { dia_diem, ma_san_pham, ten_vat_tu, don_vi, so_luong } = line
    // A line with an empty or zero amount is not looked up, since it adds nothing that could be
    // counted twice.
    const sources = so_luong && ctx.dongDaCo?.get(dauDong(dia_diem, ma_san_pham, ten_vat_tu, don_vi, so_luong))
    // A match under this import's own source is left out, as that is a repeated import. The source
    // is wrapped in a list so that '' for a typed line still counts: sources holding only '' add
    // one entry, and the message then says "nhập tay".
    return sources && !sources.has(nguonImport ?? '') ? [[...sources][0]!] : []
  })
  // The count covers all the matching lines, but only the source of the first one is named.
  return found.length
    ? parts.ghiChu(
        `${found.length} dòng giống hệt dòng đã có trong kỳ (${found[0] ? `nguồn “${found[0]}”` : 'nhập tay'}): ghi nữa là tính hai lần. Nếu đây là bản mới của cùng một tệp, ghi đúng tên nguồn cũ ở bước 2 rồi phân tích lại.`,
        'loi',
      )
    : nothing
}

/**
 * Here loi means the rejected rows of the analysis and hides the module's error texts of the same
 * name. After a finished write the replacement count and the duplicate warning are held back,
 * since the rows just written would themselves look like earlier ones.
 */
function veBuoc3(ctx: ScreenContext, imported: NhapExcel, { tom_tat, loi, dong }: ImportAnalysis) {
  // Another sheet of the same workbook comes under the same name.
  const replaced = ketQuaGhi?.xong ? 0 : (ctx.daNhap?.get(imported.nguonImport ?? '') ?? 0)
  return parts.the(
    'Bước 3 — Kết quả phân tích',
    html`${parts.tileRow(
        parts.oSo('Dòng hợp lệ', tools.so(tom_tat.so_dong_hop_le), { mau: 'dat' }),
        parts.oSo('Dòng lỗi', tools.so(tom_tat.so_dong_loi), { mau: tom_tat.so_dong_loi ? 'loi' : '' }),
        parts.oSo('Cảnh báo', tools.so(tom_tat.so_canh_bao), { mau: tom_tat.so_canh_bao ? 'canh-bao' : '' }),
        parts.oSo('Thiếu mã EF', tools.so(tom_tat.thieu_ef), {
          mau: tom_tat.thieu_ef ? 'canh-bao' : '',
          chuThich: 'Dòng thiếu EF sẽ không vào CFP',
        }),
      )}
      ${
        loi.length
          ? html`${parts.ghiChu(
              `${loi.length} dòng bị loại vì lỗi dữ liệu. Các dòng này sẽ không được ghi. Sửa trong tệp nguồn rồi nhập lại nếu chúng trọng yếu.`,
              'canh-bao',
            )}${parts.bang(
              [
                { nhan: 'Dòng', so: true, lay: (one) => one.dong },
                { nhan: 'Vật tư', lay: (one) => one.ten_vat_tu || '—' },
                { nhan: 'Vấn đề', lay: (one) => one.thong_bao },
              ],
              loi,
              { thap: true },
            )}`
          : nothing
      }
      ${ketQuaGhi?.xong ? nothing : daCoNguonKhac(ctx, imported, dong)}
      <h3 class="h6 mt-3">Dòng sẽ được ghi (${dong.length})</h3>
      ${parts.bang(
        [
          { nhan: 'Dòng', so: true, lay: (one) => one.dong_nguon },
          { nhan: 'Địa điểm', lay: (one) => one.dia_diem || '—' },
          { nhan: 'Nhóm', lay: (one) => one.nhom || '—' },
          { nhan: 'Vật tư', lay: (one) => html`<b>${one.ten_vat_tu}</b>` },
          { nhan: 'Số lượng', so: true, lay: (one) => tools.soLuong(one.so_luong) },
          { nhan: 'ĐVT', lay: (one) => one.don_vi },
          { nhan: 'Mã EF', ma: true, lay: (one) => one.ef_code || '—' },
          { nhan: 'Sản phẩm', lay: (one) => one.ma_san_pham || 'dùng chung' },
          {
            nhan: 'Cảnh báo',
            lay: (one) => (one.canh_bao.length ? parts.nhan(one.canh_bao.join('; '), 'canh-bao') : ''),
          },
        ],
        dong.slice(0, MAX_SHOWN),
        { thap: true, trongText: 'Không có dòng nào để ghi.' },
      )}
      <label class="form-check my-3"
        ><input class="form-check-input" type="checkbox" id="thay-the" checked /> Xóa dữ liệu đã nhập trước đó từ cùng
        nguồn
        ${replaced ? html`<b class="d-block">Kỳ này đang có ${tools.so(replaced)} dòng từ nguồn “${imported.nguonImport}”.</b>` : nothing}</label
      >
      ${button(`Ghi ${dong.length} dòng vào kỳ báo cáo`, () => void ghi(ctx, imported), {
        look: 'btn btn-primary',
        id: 'nut-ghi',
        disabled: !dong.length || ketQuaGhi?.xong,
      })}
      <span class="ms-2">${ctx.duAn?.ma}${ctx.duAn?.ky_du_lieu ? ` — ${ctx.duAn.ky_du_lieu}` : ''}</span>
      <div id="ket-qua-ghi" class="mt-3" role="status">
        ${ketQuaGhi ? parts.ghiChu(ketQuaGhi.noiDung, ketQuaGhi.kieu) : nothing}
      </div>`,
  )
}

export const nhapExcel: Screen = {
  async nap(ctx) {
    // The file button is missing when the screen is being opened and present when it is merely
    // reloaded. A reload, for instance after a write, therefore keeps its messages.
    if (!document.getElementById('nut-chon-tep')) {
      Object.assign(loi, { doc: '', phanTich: '' })
      ketQuaGhi = null
    }
    const id = ctx.duAnId!
    if (ketQuaGhi?.ky !== id) ketQuaGhi = null // another year has been chosen since
    // The three requests run side by side. If one fails, the assignments below do not happen and
    // the context keeps its earlier lists.
    const [fields, products, lines] = await Promise.all([
      carbonApi.nhap.truongDich(),
      carbonApi.danhMuc.sanPham(id),
      carbonApi.danhMuc.lci(id),
    ])
    // Both maps start empty on each load; adding to the old ones would count lines twice or mix
    // two periods.
    ctx.daNhap = new Map()
    ctx.dongDaCo = new Map()
    for (const line of lines) {
      const { nguon_import: source, dia_diem_ten, san_pham_ma, ten_vat_tu, don_vi, so_luong } = line
      // Typed lines have no source and are not counted. Three lines from "LCI.xlsx" give that name
      // the count 3, which step 3 shows as the number to be replaced.
      if (source) ctx.daNhap.set(source, (ctx.daNhap.get(source) ?? 0) + 1)
      const key = dauDong(dia_diem_ten, san_pham_ma, ten_vat_tu, don_vi, so_luong)
      // Set.add returns the set, so a new set and an extended one are stored in the same way. The
      // same line once from "LCI.xlsx" and once typed gives a set of that name and ''.
      ctx.dongDaCo.set(key, (ctx.dongDaCo.get(key) ?? new Set()).add(source ?? ''))
    }
    ctx.truongDich = fields
    ctx.maSanPham = products.map(({ ma }) => ma)
  },
  // An analysis error takes the place of step 3. Otherwise step 3 is keyed by the analysis object,
  // so a new analysis rebuilds it and the replace box is ticked again, while plain redraws leave
  // the user's choice alone.
  ve(ctx) {
    const { nhap } = ctx
    return html`${parts.ghiChu(
        'Quy trình ba bước: chọn tệp → ánh xạ cột → xem kết quả phân tích rồi mới ghi. Hệ thống không bao giờ ghi thẳng vào cơ sở dữ liệu trước khi bạn nhìn thấy số dòng hợp lệ, dòng lỗi và cảnh báo.',
      )}
      ${parts.the(
        'Bước 1 — Chọn tệp nguồn',
        html`<div class="k-bar align-items-center">
          ${button('Chọn tệp Excel…', () => void chonTep(ctx), { look: 'btn btn-primary', id: 'nut-chon-tep' })}
          <span id="ten-tep" class="text-break">${nhap ? String(nhap.tep) : 'chưa chọn tệp'}</span>
        </div>`,
      )}
      <div id="khu-buoc2">
        ${loi.doc ? parts.ghiChu(loi.doc, 'loi') : nothing}${nhap ? veBuoc2(ctx, nhap) : nothing}
      </div>
      <div id="khu-buoc3">
        ${
          loi.phanTich
            ? parts.ghiChu(loi.phanTich, 'loi')
            : nhap?.phanTich
              ? keyed(nhap.phanTich, veBuoc3(ctx, nhap, nhap.phanTich))
              : nothing
        }
      </div>`
  },
}

// Runs on loading, so importing this module is what registers the screen.
addToModule('MH_IO', { nhapExcel })
