// One line of the inventory: new, changed, or copied from another.
import { html, nothing } from 'lit-html'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import type { InventoryLine } from '#records/carbon'
import { carbonApi } from '#nortanegreen/api/api'
import type { ListedLine } from '#nortanegreen/api/contract'
import { LINE_KINDS, SCOPES, ALLOCATION_RULES } from '#nortanegreen/engine/constants'
import { noiNhan } from '#nortanegreen/engine-input'
import { LINE_STATE_LABELS } from '#nortanegreen/engine/line-states'
import { optionsOf } from '#nortanegreen/ui/choices'
import { type FormValues, forms, type FieldGroup } from '#nortanegreen/ui/form-kit'
import type { ScreenContext } from '#nortanegreen/ui/screen'
import { dayOf, showDay, today } from '#utils/dates'
import { compareText } from '#utils/text'
import { LAYER_LABELS } from './layer-labels'
import { siteChoices, askIfOnlyUnitChanged, askIfFarOff, chosenId } from './records'

/**
 * The keys are what a line stores; the words are what the select shows.
 */
const LOAI = { PHAT_THAI: 'Phát thải', THAM_CHIEU: 'Tham chiếu – không cộng, không cần hệ số' }
const QUY_TAC = {
  KHOI_LUONG: 'Theo khối lượng mọi sản phẩm',
  KHOI_LUONG_THEO_DIA_DIEM: 'Theo khối lượng sản phẩm của địa điểm',
  TRUC_TIEP: 'Trực tiếp cho một sản phẩm',
}
const VAI_TRO = { DU_LIEU: 'Luôn là dữ liệu', DOI_CHIEU: 'Chỉ để đối chiếu, không cộng' }
/** The engine reads states from their wording; it would not know a code. */
const LOI_TRANG_THAI = { ...LINE_STATE_LABELS, OK: 'OK' }

/**
 * A choice whose value is null, for selects where leaving the matter open is a valid answer.
 */
const empty = (nhan: string) => ({ gt: null, nhan })
/**
 * Null and empty entries vanish along with repeats: kg, null, an empty string and kg give just kg.
 */
const distinct = (values: (string | null | undefined)[]) =>
  [...new Set(values.flatMap((one) => one || []))].sort(compareText)

/**
 * Suggestions fetched when the form opens, unlike those for groups and units, which come from the
 * lines already in ctx.
 */
interface GoiY {
  ef: string[]
  bangChung: string[]
}

function truongLCI(ctx: ScreenContext, line: Partial<ListedLine>, suggest: GoiY): FieldGroup[] {
  // A stored date that cannot be shown as a day appears as its raw text. The date check skips a
  // value equal to this one, so such a line can be saved with other corrections. Once edited, a
  // value shaped like a date must be a real day and not lie in the future; other text passes.
  const updated = showDay(line.ngay_cap_nhat) || line.ngay_cap_nhat
  return [
    {
      tieuDe: 'Nguồn dữ liệu',
      truong: [
        {
          ma: 'lop',
          nhan: 'Lớp nguồn',
          kieu: 'select',
          batBuoc: true,
          giaTri: line.lop,
          chon: optionsOf(LAYER_LABELS, line.lop),
        },
        { ma: 'nhom', nhan: 'Nhóm', giaTri: line.nhom, danhSach: distinct(ctx.lciDS.map(({ nhom }) => nhom)) },
        { ma: 'ten_vat_tu', nhan: 'Vật tư, hoạt động hoặc thông số', batBuoc: true, giaTri: line.ten_vat_tu },
        {
          ma: 'loai_dong',
          nhan: 'Loại dòng',
          kieu: 'select',
          giaTri: line.loai_dong || 'PHAT_THAI',
          chon: optionsOf(LOAI, line.loai_dong),
        },
      ],
    },
    {
      tieuDe: 'Số lượng và hệ số',
      truong: [
        {
          ma: 'so_luong',
          nhan: 'Số lượng',
          kieu: 'luong',
          min: 0,
          giaTri: line.so_luong,
          goiY: 'Để trống nếu chưa có số liệu',
        },
        {
          ma: 'don_vi',
          nhan: 'Đơn vị',
          giaTri: line.don_vi,
          danhSach: distinct(ctx.lciDS.map(({ don_vi }) => don_vi)),
          goiY: 'Phải trùng đơn vị mẫu số của hệ số phát thải',
        },
        {
          ma: 'ef_code',
          nhan: 'Mã hệ số phát thải',
          giaTri: line.ef_code,
          danhSach: suggest.ef,
          goiY: 'Dòng phát thải không có mã sẽ không vào CFP',
        },
        {
          ma: 'scope',
          nhan: 'Phạm vi (Scope)',
          kieu: 'select',
          giaTri: line.scope,
          chon: [
            empty('Theo mã hệ số'),
            ...optionsOf(Object.fromEntries(Object.values(SCOPES).map((scope) => [scope, scope])), line.scope),
          ],
        },
      ],
    },
    {
      tieuDe: 'Địa điểm và phân bổ',
      truong: [
        {
          ma: 'dia_diem_id',
          nhan: 'Địa điểm',
          kieu: 'select',
          giaTri: line.dia_diem_id,
          chon: siteChoices(ctx),
        },
        {
          ma: 'quy_tac_phan_bo',
          nhan: 'Quy tắc phân bổ',
          kieu: 'select',
          batBuoc: true,
          giaTri: line.quy_tac_phan_bo,
          chon: optionsOf(QUY_TAC, line.quy_tac_phan_bo),
        },
        {
          ma: 'san_pham_id',
          nhan: 'Sản phẩm nhận toàn bộ dòng',
          kieu: 'select',
          giaTri: line.san_pham_id,
          chon: [
            empty('— dùng chung —'),
            ...(ctx.products ?? []).map(({ id, ma, ten }) => ({ gt: id, nhan: `${ma} – ${ten}` })),
          ],
          goiY: 'Chỉ giữ khi phân bổ trực tiếp',
        },
      ],
    },
    {
      tieuDe: 'Kiểm soát và chứng từ',
      truong: [
        {
          ma: 'trang_thai',
          nhan: 'Trạng thái',
          giaTri: line.trang_thai,
          danhSach: Object.values(LOI_TRANG_THAI),
          goiY: 'Để trống hoặc OK thì dòng được tính',
        },
        {
          ma: 'vai_tro',
          nhan: 'Chống trùng số liệu',
          kieu: 'select',
          giaTri: line.vai_tro,
          chon: [empty('Hệ thống tự xét'), ...optionsOf(VAI_TRO, line.vai_tro)],
        },
        { ma: 'evidence_id', nhan: 'Mã bằng chứng', giaTri: line.evidence_id, danhSach: suggest.bangChung },
        { ma: 'chung_tu', nhan: 'Chứng từ', giaTri: line.chung_tu },
        { ma: 'chu_du_lieu', nhan: 'Chủ dữ liệu', giaTri: line.chu_du_lieu },
        {
          ma: 'ngay_cap_nhat',
          nhan: 'Ngày cập nhật số liệu',
          giaTri: updated,
          goiYNhap: 'ngày/tháng/năm',
          // An import leaves what it could not read: the quantity beside it can still be corrected.
          kiemTra: (typed) =>
            typed !== updated &&
            /^\d{1,2}\/\d{1,2}\/\d{2,4}$/.test(String(typed)) &&
            (dayOf(typed) ? dayOf(typed) > today() && 'Ngày này chưa tới' : `Không có ngày ${typed}`),
        },
        { ma: 'ghi_chu', nhan: 'Ghi chú', kieu: 'textarea', rongHet: true, giaTri: line.ghi_chu },
      ],
    },
  ]
}

/** The form's values as a line stores them. */
export function lineFromForm(values: FormValues): Partial<InventoryLine> {
  const { trang_thai, ngay_cap_nhat } = values as Record<string, string | null>
  // The spread comes first so that the fields below override it. Product 7 survives under
  // TRUC_TIEP and becomes null under any other rule, so a choice left in the form cannot linger. A
  // known state code such as KHONG_CONG turns into its wording; an unknown state, like an
  // unreadable date, stays as typed.
  return {
    ...(values as Partial<InventoryLine>),
    dia_diem_id: chosenId(values.dia_diem_id),
    san_pham_id: values.quy_tac_phan_bo === 'TRUC_TIEP' ? chosenId(values.san_pham_id) : null,
    trang_thai: trang_thai && ((LOI_TRANG_THAI as Record<string, string>)[trang_thai] ?? trang_thai),
    ngay_cap_nhat: dayOf(ngay_cap_nhat) || ngay_cap_nhat,
  }
}

/**
 * A null id makes a new line, an id alone edits that line, and an id with nhanBan starts a new
 * line from its values. An id that ctx does not hold ends without a form.
 */
export async function moFormLCI(ctx: ScreenContext, id: number | null, nhanBan = false) {
  const line = id === null ? undefined : ctx.lciDS.find((one) => one.id === id)
  if (id !== null && !line) return
  const owner = { du_an_id: ctx.duAnId }
  let suggest: GoiY
  try {
    // Both lists are needed before the form can be built, so they load side by side. If either
    // request fails, a toast gives the reason and no form opens.
    const [factors, evidence] = await Promise.all([
      carbonApi.danhMuc.heSo(ctx.duAnId!),
      carbonApi.danhMuc.bangChung(ctx.duAnId!),
    ])
    suggest = { ef: distinct(factors.map(({ ma }) => ma)), bangChung: distinct(evidence.map(({ ma }) => ma)) }
  } catch (error) {
    return showToast(reasonOf(error), 'error')
  }
  // The receiving sites as the line stands now. This list stays untouched as the basis for
  // comparison when saving.
  const shown = noiNhan(line ?? {})
  // A separate set that the checkboxes change directly, because they sit below the form and their
  // state does not arrive in the values given to luu.
  const receiving = new Set(shown)
  // Joins the period's sites with the names already on the line. A name missing from the sites
  // thus still gets a box, and is not dropped when the ticked names are collected.
  const names = [...new Set([...(ctx.sites ?? []).map(({ ten }) => ten), ...shown])]
  const first: Partial<ListedLine> =
    line && nhanBan ? { ...line, ten_vat_tu: `${line.ten_vat_tu ?? ''} (bản sao)` } : (line ?? {})
  // A copy counts as having no predecessor: it is written with them, and the questions about
  // quantity and unit have nothing to compare with.
  const edited = nhanBan ? undefined : line

  const saved = await forms.moForm({
    tieuDe: nhanBan ? 'Chép dòng LCI' : line ? 'Sửa dòng LCI' : 'Thêm dòng LCI',
    phu: edited?.ten_vat_tu,
    rong: true,
    nhomTruong: truongLCI(ctx, first, suggest),
    duoiForm: html`<fieldset class="border rounded p-3">
      <legend class="float-none w-auto px-2 fs-6 fw-semibold mb-0">Địa điểm cùng nhận phân bổ</legend>
      <p class="form-text mt-0">
        Chỉ dùng khi phân bổ theo địa điểm. Không đánh dấu thì chỉ sản phẩm của địa điểm ghi trên dòng nhận phần.
      </p>
      <div class="k-bar">
        ${names.map(
          (name) =>
            html`<label class="form-check"
              ><input
                class="form-check-input"
                type="checkbox"
                name="nhan-phan-bo"
                ?checked=${receiving.has(name)}
                @change=${({ target }: Event) =>
                  (target as HTMLInputElement).checked ? receiving.add(name) : receiving.delete(name)}
              />
              ${name}</label
            >`,
        )}
        ${names.length ? nothing : html`<span class="text-secondary">Kỳ báo cáo chưa có địa điểm.</span>`}
      </div>
    </fieldset>`,
    // Without its product the whole line would leave the footprint. Older ones that lack it are still corrected otherwise.
    kiemTra: ({ quy_tac_phan_bo: rule, san_pham_id: product, loai_dong: kind }) =>
      rule === ALLOCATION_RULES.TRUC_TIEP &&
      !product &&
      kind !== LINE_KINDS.THAM_CHIEU &&
      (first.quy_tac_phan_bo !== rule || !!first.san_pham_id) &&
      'Phân bổ trực tiếp: hãy chọn sản phẩm nhận toàn bộ dòng.',
    // Questions come before the write, so declining one must stop the save while nothing has been
    // changed yet.
    async luu(values) {
      const fields = lineFromForm(values)
      // Quantities are compared while the unit is the same; otherwise the question is about the
      // unit. The fallback to null makes a blank stored unit equal to the null of an empty field.
      // Going from 1.234,5 to 123.450 in one unit takes the first branch, going from tấn to kg
      // with 3,25 the second.
      if ((edited?.don_vi || null) === fields.don_vi)
        await askIfFarOff('Số lượng', edited?.so_luong, fields.so_luong, fields.don_vi, receiving)
      else await askIfOnlyUnitChanged(edited, fields, receiving)
      // Filtering names, rather than listing the set, gives a fixed order, so unticking and
      // reticking a site does not look like a change.
      const sites = names.filter((name) => receiving.has(name))
      // An edit that leaves the boxes as they were does not touch the site fields. When they are
      // written, dia_diem_phan_bo is cleared so that one field holds the list: copying a line with
      // A and B there stores them in dia_diem_nhan_phan_bo. No ticks are stored as null, not as an
      // empty list.
      if (!edited || sites.join('\n') !== names.filter((name) => shown.includes(name)).join('\n'))
        Object.assign(fields, { dia_diem_nhan_phan_bo: sites.length ? sites : null, dia_diem_phan_bo: null })
      // An edit also hands over the line as it was when the form opened; new and copied lines pass
      // just the period they belong to.
      if (edited) await carbonApi.ghi.sua('dong_lci', edited.id, fields, { ...owner, goc: edited })
      else await carbonApi.ghi.them('dong_lci', fields, owner)
    },
  })
  if (saved) await ctx.tinhLai(false)
}
