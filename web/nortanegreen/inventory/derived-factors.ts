// Factors that stand in no source but were derived from several others, with their components, conversions and
// assumptions, as a verifier asks for them.
import { html } from 'lit-html'
import { button } from '#components/button'
import { redraw, typed } from '#components/screens'
import type { FactorComponent, UnitConversion } from '#records/carbon'
import { carbonApi } from '#nortanegreen/api/api'
import {
  type Component,
  weightOf,
  hasNameOrCode,
  MEAN_METHODS,
  meanMethodName,
  trimmedText,
  tinhEFDanXuat,
  type Typed,
} from '#nortanegreen/engine/component-mean'
import { forms } from '#nortanegreen/ui/form-kit'
import { parts } from '#nortanegreen/ui/parts'
import type { ScreenContext } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'
import { deleteRecord } from './records'
import { merge } from '#utils/together/merge'

/**
 * A scenario row as it is edited: once typed into, a field holds text, even where the stored
 * record has a number. The function conversions turns such rows back into records.
 */
type Conversion = Typed<UnitConversion>

/**
 * Used by both the table and the open form, so a factor reads the same in both. A result that is
 * not a finite number, as can happen while a value is half typed, is shown as a dash.
 */
const giaTriTinh = (components: readonly Component[], method: unknown) => {
  const value = tinhEFDanXuat(components, method)
  return Number.isFinite(value) ? tools.so(value, 6) : '—'
}

/**
 * Turns edited rows into the stored shape and drops those with neither name nor code. An empty
 * value becomes 0, since Number('') is 0. Text such as "1,5" would become NaN, so componentProblem
 * has to run before these rows are saved.
 */
const components = (rows: readonly Component[]): FactorComponent[] =>
  rows.filter(hasNameOrCode).map((one) => ({
    ten: trimmedText(one.ten),
    ef_code: trimmedText(one.ef_code),
    gia_tri: Number(trimmedText(one.gia_tri)),
    trong_so: weightOf(one.trong_so),
    nam: trimmedText(one.nam),
    nguon: trimmedText(one.nguon),
  }))
/**
 * A row without a scenario name is dropped, even if its factor or meaning is filled in.
 */
const conversions = (rows: readonly Conversion[]): UnitConversion[] =>
  rows
    .filter((one) => trimmedText(one.kich_ban))
    .map((one) => ({
      kich_ban: trimmedText(one.kich_ban),
      he_so: weightOf(one.he_so),
      y_nghia: trimmedText(one.y_nghia),
    }))

/**
 * Answers the first problem as a message, or undefined when there is none. Rows that would be
 * dropped on saving are not judged, but at least one must remain. "1,5" is refused because Number
 * gives NaN for a decimal comma, while an empty value counts as 0 and passes.
 */
export function componentProblem(rows: readonly Component[]) {
  const used = rows.filter(hasNameOrCode)
  if (!used.length) return 'Phải khai ít nhất một EF thành phần'
  const wrong = used.find((one) => !Number.isFinite(Number(trimmedText(one.gia_tri))))
  return wrong && `Giá trị EF của "${trimmedText(wrong.ten) || trimmedText(wrong.ef_code)}" không phải số`
}

/** Inputs over the rows of a list: what is typed goes into the row. */
function bangNhap<Row extends object>(
  rows: Row[],
  columns: [field: keyof Row & string, label: string][],
  none: string,
) {
  // Typing and removing change the caller's array and its row objects in place, so the caller must
  // read that same array when it saves. Each change also redraws, which keeps the computed factor
  // in step with the inputs.
  return html`<div class="k-scroll">
    <table class="table k-table k-edit k-stack">
      <thead>
        <tr>
          ${columns.map(([, label]) => html`<th>${label}</th>`)}
          <th></th>
        </tr>
      </thead>
      <tbody>
        ${rows.map(
          (row, at) =>
            html`<tr>
              ${columns.map(
                ([field, label]) =>
                  html`<td data-label=${label}>
                    <input
                      class="form-control form-control-sm"
                      aria-label=${`${label}, dòng ${at + 1}`}
                      autocomplete="off"
                      .value=${String(row[field] ?? '')}
                      @input=${({ target }: Event) => {
                        Object.assign(row, { [field]: (target as HTMLInputElement).value })
                        redraw()
                      }}
                    />
                  </td>`,
              )}
              <td class="text-end">
                <button
                  type="button"
                  class="btn btn-link text-danger"
                  aria-label=${`Bỏ dòng ${at + 1}`}
                  @click=${() => {
                    rows.splice(at, 1)
                    redraw()
                  }}
                >
                  Bỏ
                </button>
              </td>
            </tr>`,
        )}
        ${
          rows.length
            ? ''
            : html`<tr>
                <td class="text-secondary" colspan=${columns.length + 1}>${none}</td>
              </tr>`
        }
      </tbody>
    </table>
  </div>`
}

/**
 * The new row object is created when the button is drawn. The redraw after a click therefore also
 * supplies a fresh object for the next one; pushing the same object twice would give two rows that
 * change together.
 */
const add = <Row>(rows: Row[], row: Row, label: string) =>
  html`<button
    type="button"
    class="btn btn-sm btn-outline-secondary my-2"
    @click=${() => {
      rows.push(row)
      redraw()
    }}
  >
    ${label}
  </button>`

/**
 * A null id opens an empty form. An id that is no longer in the loaded list opens nothing, so an
 * edit cannot turn into an addition.
 */
export async function moFormDanXuat(ctx: ScreenContext, id: number | null) {
  const record = ctx.derivedFactors?.find((one) => one.id === id)
  if (id !== null && !record) return
  // Taken when the form opens, so that a later change of period does not move the record.
  const owner = { du_an_id: ctx.duAnId }
  // The rows are copied because the inputs write into them. The record must stay as it was, both
  // for the table behind the form and as the starting point of the merge on saving. Within this
  // function the name parts means these rows, not the UI kit.
  const parts: Component[] = (record?.thanh_phan ?? []).map((one) => ({ ...one }))
  const scenarios: Conversion[] = (record?.quy_doi ?? []).map((one) => ({ ...one }))

  // A new record starts with the weighted method. For an existing one, any stored method other
  // than TRONG_SO is offered as TRUNG_BINH, so saving stores that value.
  const saved = await forms.moForm({
    tieuDe: record ? 'Sửa hệ số dẫn xuất' : 'Thêm hệ số dẫn xuất',
    phu: record?.ef_code,
    rong: true,
    truong: [
      { ma: 'ef_code', nhan: 'Mã EF kết quả', batBuoc: true, giaTri: record?.ef_code },
      { ma: 'ten', nhan: 'Tên', batBuoc: true, giaTri: record?.ten },
      {
        ma: 'phuong_phap',
        nhan: 'Phương pháp',
        kieu: 'select',
        giaTri: record && record.phuong_phap !== 'TRONG_SO' ? 'TRUNG_BINH' : 'TRONG_SO',
        chon: Object.entries(MEAN_METHODS).map(([gt, nhan]) => ({ gt, nhan })),
      },
      { ma: 'diem_dqi', nhan: 'Điểm chất lượng (DQI)', kieu: 'number', giaTri: record?.diem_dqi },
      { ma: 'don_vi_goc', nhan: 'Đơn vị gốc', giaTri: record?.don_vi_goc },
      { ma: 'don_vi_dung', nhan: 'Đơn vị sử dụng', giaTri: record?.don_vi_dung },
      { ma: 'gia_dinh', nhan: 'Giả định', kieu: 'textarea', rongHet: true, giaTri: record?.gia_dinh },
      {
        ma: 'dieu_kien_thay_the',
        nhan: 'Điều kiện thay thế',
        kieu: 'textarea',
        rongHet: true,
        giaTri: record?.dieu_kien_thay_the,
      },
    ],
    // Given as a function so that each redraw builds it anew from the current rows and method. On
    // the first draw the method select is not on the page yet, and the weighted method stands in
    // for it.
    duoiForm: () =>
      html`<h3 class="h6 mt-3">EF thành phần</h3>
        <p class="form-text mt-0">
          Số thập phân viết bằng dấu chấm, ví dụ 1.5. Giá trị để trống được tính là 0; trọng số để trống là 1.
        </p>
        ${bangNhap(
          parts,
          [
            ['ten', 'Tên'],
            ['ef_code', 'Mã EF'],
            ['gia_tri', 'Giá trị'],
            ['trong_so', 'Trọng số'],
            ['nam', 'Năm'],
            ['nguon', 'Nguồn'],
          ],
          'Chưa có EF thành phần nào.',
        )}
        ${add(parts, { ten: '', ef_code: '', gia_tri: '', trong_so: 1, nam: '', nguon: '' }, 'Thêm thành phần')}
        <p>EF tính được: <b id="ef-tinh-duoc">${giaTriTinh(parts, typed('f-phuong_phap') || 'TRONG_SO')}</b></p>
        <h3 class="h6">Kịch bản quy đổi đơn vị</h3>
        ${bangNhap(
          scenarios,
          [
            ['kich_ban', 'Kịch bản'],
            ['he_so', 'Hệ số'],
            ['y_nghia', 'Ý nghĩa'],
          ],
          'Chưa có kịch bản quy đổi nào.',
        )}
        ${add(scenarios, { kich_ban: '', he_so: 1, y_nghia: '' }, 'Thêm kịch bản')}`,
    // The method select belongs to the form kit, so it gets its own listener here; without it the
    // computed factor would keep the old method until a row was edited.
    sauKhiMo: (dialog) => {
      dialog.querySelector('#f-phuong_phap')!.addEventListener('change', redraw)
      redraw() // the method stands in the form by now
    },
    // The component rows are not among the fields in truong, so they need this check of their own.
    kiemTra: () => componentProblem(parts),
    // Merges three states of each list: as the form was opened, as edited here, and as stored now.
    // All three pass through the same conversion first, so a typed "1.50" and a stored 1.5 do not
    // look like a change. For a new record the opened and stored lists are empty.
    async luu(values) {
      // Others may have changed the rows since the form was opened.
      const now = record && (await carbonApi.danhMuc.heSoDanXuat(owner.du_an_id!)).find((one) => one.id === record.id)
      // The lists are added after the spread of the form's values and go out as JSON text, not as
      // arrays.
      const fields = {
        ...values,
        thanh_phan_json: JSON.stringify(
          merge({
            shown: components(record?.thanh_phan ?? []),
            mine: components(parts),
            stored: components(now?.thanh_phan ?? []),
          }),
        ),
        quy_doi_json: JSON.stringify(
          merge({
            shown: conversions(record?.quy_doi ?? []),
            mine: conversions(scenarios),
            stored: conversions(now?.quy_doi ?? []),
          }),
        ),
      }
      // The merged lists already contain what others stored, so their basis for comparison must be
      // the lists just read, while the other fields keep the state from the opening of the form.
      // Object.assign writes these into the loaded record itself, not into a copy.
      if (record) {
        const merged = { thanh_phan_json: now?.thanh_phan_json, quy_doi_json: now?.quy_doi_json }
        await carbonApi.ghi.sua('he_so_dan_xuat', record.id, fields, { ...owner, goc: Object.assign(record, merged) })
      } else await carbonApi.ghi.them('he_so_dan_xuat', fields, owner)
    },
  })
  if (saved) await ctx.veLai()
}

/**
 * Does nothing for an id that is not in the loaded list. The record is needed first because the
 * question names its factor code.
 */
async function xoaDanXuat(ctx: ScreenContext, id: number) {
  const record = ctx.derivedFactors?.find((one) => one.id === id)
  if (!record) return
  const question = {
    tieuDe: 'Xóa hồ sơ hệ số dẫn xuất',
    noiDung: `Xóa hồ sơ của ${record.ef_code}? Sheet 18 sẽ không còn phần này. Bản ghi hệ số trong thư viện EF không bị ảnh hưởng.`,
    nhanDongY: 'Xóa',
  }
  await deleteRecord(
    ctx,
    'he_so_dan_xuat',
    id,
    () => question,
    () => ctx.veLai(),
  )
}

/**
 * The computed factor is worked out from the components on each draw, not read from a stored
 * result. A quality score that is empty or 0 appears as a dash, and the unit falls back from the
 * one in use to the original one.
 */
export function veHeSoDanXuat(ctx: ScreenContext) {
  const records = ctx.derivedFactors ?? []
  return parts.the(
    'Hệ số dẫn xuất',
    html`<p class="text-secondary px-3 pt-2 mb-2">
        EF không lấy thẳng từ một nguồn mà nội suy từ nhiều EF thành phần (ví dụ EF chất bám dính = trung bình của các
        hóa chất đại diện). Người thẩm tra đòi thấy đủ phép nội suy, quy đổi đơn vị, giả định và điều kiện thay thế — bộ
        này xuất thành sheet 18 của workbook thẩm tra.
      </p>
      ${
        records.length
          ? parts.bang(
              [
                { nhan: 'Mã EF kết quả', ma: true, lay: (one) => one.ef_code },
                { nhan: 'Tên', lay: (one) => one.ten },
                { nhan: 'Thành phần', so: true, lay: (one) => one.thanh_phan.length },
                { nhan: 'Phương pháp', lay: (one) => meanMethodName(one.phuong_phap) },
                { nhan: 'EF tính được', so: true, lay: (one) => giaTriTinh(one.thanh_phan, one.phuong_phap) },
                { nhan: 'Đơn vị', lay: (one) => one.don_vi_dung || one.don_vi_goc || '—' },
                {
                  nhan: 'DQI',
                  so: true,
                  lay: (one) =>
                    one.diem_dqi ? tools.so(one.diem_dqi, 1) : html`<span class="text-secondary">—</span>`,
                },
                parts.editColumn(ctx, moFormDanXuat, xoaDanXuat),
              ],
              records,
              { cuon: false },
            )
          : parts.trong('Chưa khai báo hệ số dẫn xuất nào', 'Mọi EF của kỳ này đều lấy trực tiếp từ nguồn công bố.')
      }`,
    {
      phu: `${records.length} hồ sơ`,
      khit: true,
      hanhDong: button('Thêm hệ số dẫn xuất', () => void moFormDanXuat(ctx, null), {
        look: 'btn btn-sm btn-outline-secondary',
        id: 'them-dx',
      }),
    },
  )
}
