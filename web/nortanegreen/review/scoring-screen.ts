// Scoring the quality of each data set by hand, on five criteria from 1 to 5.
import { html, nothing } from 'lit-html'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { carbonApi } from '#nortanegreen/api/api'
import { CRITERIA } from '#nortanegreen/engine/data-quality'
import { forms } from '#nortanegreen/ui/form-kit'
import { parts } from '#nortanegreen/ui/parts'
import { addToModule, type Screen, type ScreenContext } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'
import type { QualityCriterion, QualityScore } from '#records/carbon'

/**
 * Shown beside each criterion in the form, with both ends of the scale described. The type
 * requires a hint for every criterion.
 */
const GOI_Y: Record<QualityCriterion, string> = {
  thoi_gian: '5: số liệu đúng kỳ báo cáo · 1: cũ hơn nhiều năm hoặc không rõ năm',
  dia_ly: '5: đo tại chính địa điểm · 1: khu vực khác hoặc không rõ nơi',
  cong_nghe: '5: đúng quy trình, thiết bị đang dùng · 1: công nghệ khác',
  day_du: '5: đủ mọi địa điểm và mọi tháng · 1: vài mẫu rời rạc',
  tin_cay: '5: đo đếm, có chứng từ · 1: ước đoán không có căn cứ',
}

/**
 * The middle of the scale from 1 to 5, for a criterion that has neither a score by hand nor a
 * derived one.
 */
const usual = 3

/**
 * Opens the form for one data set. Its name is the link between the score given by hand and the
 * set in the result; either may be missing, and the form still opens.
 */
export async function moChamDiem(ctx: ScreenContext, name: string) {
  const owner = ctx.duAnId!
  const record = ctx.qualityScores?.find((one) => one.bo_du_lieu === name)
  const set = ctx.ketQua?.chat_luong.bo_du_lieu.find((one) => one.bo_du_lieu === name)
  // Each criterion takes the score by hand, else the derived one, else the middle: 4 by hand over
  // a derived 2 starts at 4, without a record at 2, with neither at 3. The same object fills the
  // form and goes along when saving, as the state the person started from.
  const original = {
    bo_du_lieu: name,
    nhan_xet: record?.nhan_xet ?? null,
    ...Object.fromEntries(CRITERIA.map(({ ma }) => [ma, record?.[ma] ?? set?.[ma] ?? usual])),
  } as QualityScore
  const saved = await forms.moForm({
    tieuDe: 'Chấm chất lượng dữ liệu',
    phu: set ? `${name} · ${tools.pct(set.ty_trong)} tổng phát thải` : name,
    truong: [
      ...CRITERIA.map(({ ma, nhan }) => ({
        ma,
        nhan,
        kieu: 'cham' as const,
        goiY: GOI_Y[ma],
        giaTri: original[ma],
      })),
      {
        ma: 'nhan_xet',
        nhan: 'Nhận xét và căn cứ chấm điểm',
        kieu: 'textarea',
        rongHet: true,
        giaTri: original.nhan_xet,
        goiY: 'Ghi rõ căn cứ: nguồn dữ liệu, chứng từ, mức độ đo đếm — đây là nội dung tổ chức thẩm tra sẽ hỏi',
      },
    ],
    // The name is put in after the form's values, as the form has no field for it and the score
    // must stay with the set it was opened for.
    luu: (values) => carbonApi.ghi.chamChatLuong(owner, { ...values, bo_du_lieu: name }, original),
  })
  // Recalculated, not merely redrawn: the averages and the points in the table come from ketQua,
  // so a new score shows there only after another calculation.
  if (saved) await ctx.tinhLai(false)
}

/**
 * Removes the score given by hand, by the id of its record and not by the set's name. The set
 * itself stays in the table, and its points are derived again at the recalculation.
 */
async function boCham(ctx: ScreenContext, id: number) {
  const sure = await forms.xacNhan(
    'Bỏ chấm thủ công',
    'Điểm của bộ dữ liệu này sẽ quay về giá trị suy từ cấp DQI của hệ số phát thải.',
    { nhanDongY: 'Bỏ chấm' },
  )
  if (!sure) return
  try {
    await carbonApi.ghi.xoaChamChatLuong(ctx.duAnId!, id)
  } catch (error) {
    // Stops before recalculating, since a failed removal gives no new figures.
    showToast(reasonOf(error), 'error')
    return
  }
  await ctx.tinhLai(false)
}

/**
 * Needs two sources: the result for the sets, their points and averages, and the scores loaded by
 * nap for the ids that removal needs.
 */
export const chamChatLuong: Screen = {
  async nap(ctx) {
    ctx.qualityScores = await carbonApi.danhMuc.chamChatLuong(ctx.duAnId!)
  },
  ve(ctx) {
    if (!ctx.ketQua) return parts.trong('Chưa có kết quả', 'Bấm "Tính lại" trước.')
    const { chat_luong } = ctx.ketQua
    // By name, so that each row finds its own score. Before the scores are loaded the map is
    // empty: the tile counts 0 and no row offers removal.
    const scores = new Map(ctx.qualityScores?.map((score) => [score.bo_du_lieu, score]))
    // The first tile turns to 'dat' from 4 upwards. The comparison uses the unrounded average, so
    // 3.996 is still a warning. The second sets the number of scores by hand against the number of
    // sets, for instance 3/12.
    return html`${parts.tileRow(
      parts.oSo('Điểm gia quyền theo phát thải', tools.so(chat_luong.diem_trung_binh, 2), {
        donVi: '/5',
        chuThich: chat_luong.ket_luan,
        mau: chat_luong.diem_trung_binh >= 4 ? 'dat' : 'canh-bao',
      }),
      parts.oSo('Bộ dữ liệu đã chấm thủ công', `${scores.size}/${chat_luong.bo_du_lieu.length}`, {
        chuThich: 'Phần còn lại suy từ cấp DQI của hệ số phát thải',
      }),
      parts.oSo('Tỷ lệ đạt', tools.pct(chat_luong.ty_le_dat), { chuThich: 'So với thang điểm tối đa' }),
    )}
    ${parts.ghiChu(
      html`Chấm theo thang 1–5 cho 5 tiêu chí pedigree. Khi chưa chấm thủ công, điểm suy từ cấp DQI của hệ số phát thải
        và lấy mức <b>thấp nhất</b> trong nhóm để bảo thủ. Ưu tiên chấm những bộ có tỷ trọng phát thải cao trước — chúng
        chi phối điểm toàn hệ.`,
    )}
    ${parts.the(
      'Điểm theo từng tiêu chí',
      parts.cotNgang(
        chat_luong.theo_tieu_chi.map(({ nhan, diem }) => ({ ten: nhan, gia_tri: diem })),
        { dinhDang: (score) => `${tools.so(score, 2)}/5`, day: 5 },
      ),
    )}
    ${parts.the(
      'Chấm điểm theo bộ dữ liệu',
      parts.bang(
        [
          { nhan: 'Bộ dữ liệu', lay: (one) => html`<b>${one.bo_du_lieu}</b>` },
          { nhan: 'Tỷ trọng phát thải', so: true, lay: (one) => tools.pct(one.ty_trong) },
          ...CRITERIA.map(({ ma, nhan }) => ({
            nhan,
            so: true,
            lay: (one: (typeof chat_luong.bo_du_lieu)[number]) => one[ma],
          })),
          { nhan: 'Điểm TB', so: true, lay: (one) => html`<b>${tools.so(one.diem_trung_binh, 2)}</b>` },
          {
            nhan: 'Nguồn chấm',
            lay: (one) =>
              one.nguon_cham === 'Thủ công' ? parts.nhan('Thủ công', 'dat') : parts.nhan('Suy từ DQI', 'mo'),
          },
          { nhan: 'Nhận xét', nho: true, lay: (one) => one.nhan_xet?.slice(0, 70) },
          {
            nhan: '',
            cuoi: true,
            lay({ bo_du_lieu: name }) {
              const id = scores.get(name)?.id
              return html`<button
                  type="button"
                  class="btn btn-link"
                  data-cham=${name}
                  @click=${() => void moChamDiem(ctx, name)}
                >
                  Chấm</button
                >${
                  id === undefined
                    ? nothing
                    : html`<button
                        type="button"
                        class="btn btn-link text-danger"
                        data-bo-cham=${id}
                        @click=${() => void boCham(ctx, id)}
                      >
                        Bỏ
                      </button>`
                }`
            },
          },
        ],
        chat_luong.bo_du_lieu,
        { cuon: false },
      ),
      { phu: 'Sắp theo tỷ trọng phát thải giảm dần', khit: true },
    )}`
  },
}

addToModule('MH_QT', { chamChatLuong })
