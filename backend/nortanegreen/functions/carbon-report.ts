// The Word report on one product's carbon footprint: result, make-up, hotspots, data quality and what was left out.
import { zipSync } from 'fflate'
import { moduleList, type PeriodData } from '#nortanegreen/engine-input'
import { WARNING, FAILED } from '#nortanegreen/engine/checks'
import { hotspotKey } from '#nortanegreen/engine/hotspots'
import type { RunResult } from '#nortanegreen/engine/run'
import { LEVEL_LABELS } from '#nortanegreen/review/review-labels'
import { PERIOD_STATES } from '#nortanegreen/rights'
import { center, gap, paragraph, table, bodyText, wordFile } from '#hosomuasam/templates/word'
import { xmlText } from '#kiemsoatvanban/docx/xml'
import { showDay, today } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { vietnamTime } from './carbon-sheets'

/** What people typed is text: it neither marks anything up nor stands for a finished paragraph. */
const said = (value: unknown) => xmlText(String(value ?? '')).replace(/\*\*|~~/g, ' ') || '—'
const cell = (value: unknown, bold = false) => ({
  of: paragraph(said(value), { align: 'left', size: 11, before: 2, after: 2, bold }),
})
const figure = (value: string, bold = false) => ({
  of: paragraph(value, { align: 'right', size: 11, before: 2, after: 2, bold }),
})
const heads = (...names: string[]) => names.map((name) => cell(name, true))
const heading = (words: string) => paragraph(words, { bold: true, align: 'left', before: 10, keep: true })

const kg = (value: number) => showNumber(value, 0)
const cfp = (value: number) => showNumber(value, 4)
const pct = (share: number, decimals = 1) => `${showNumber(share * 100, decimals)}%`
const of = (part: number, whole: number) => (whole > 0 ? part / whole : 0)

export function reportOf(data: PeriodData, result: RunResult, code: string, maker: string): Uint8Array {
  const { du_an, doanh_nghiep, ra_soat } = data
  const product = result.san_pham.find(({ ma }) => ma === code)!
  const { meta, chat_luong, qa, do_nhay } = result
  const total = product.tong_phat_thai
  const uncertainty = result.bat_dinh.theo_san_pham.find(({ ma }) => ma === code)
  const hotspots = result.phan_tich_ra_soat.hotspot.filter(({ ma_san_pham }) => ma_san_pham === code)
  const judged = new Map(ra_soat.map((one) => [hotspotKey(one.ma_san_pham, one.tieu_de), one]))
  const scenarios = do_nhay.kich_ban.filter(({ ma_san_pham }) => ma_san_pham === code).slice(0, 8)
  const open = qa.danh_sach.filter(({ trang_thai }) => trang_thai === WARNING || trang_thai === FAILED)
  const outside = moduleList(data).filter(({ bao_gom }) => bao_gom === 0)
  const land = product.theo_nguon

  const shares = (title: string, parts: Record<string, number>) =>
    table(
      [95, 40, 30],
      [
        [cell(title, true), figure('kgCO₂e', true), figure('Tỷ trọng', true)],
        ...Object.entries(parts)
          .sort(([, one], [, other]) => other - one)
          .map(([name, emission]) => [cell(name), figure(kg(emission)), figure(pct(of(emission, total)))]),
        [cell('Tổng', true), figure(kg(total), true), figure(total ? '100%' : '—', true)],
      ],
      { grid: true, heads: 1 },
    )

  const body = [
    center(said(doanh_nghiep?.ten).toUpperCase(), { bold: true }),
    center('BÁO CÁO DẤU CHÂN CARBON SẢN PHẨM', { bold: true, size: 16, before: 14, after: 2 }),
    center(said(product.nhan), { bold: true, size: 14, after: 2 }),
    center(`Kỳ dữ liệu ${said(du_an.ky_du_lieu)} · tính theo ISO 14067`, { italic: true, after: 12 }),

    heading('1. Thông tin chung'),
    table(
      [55, 110],
      [
        ['Tên nghiên cứu', du_an.ten],
        ['Mã kỳ', du_an.ma],
        ['Mã sản phẩm', product.ma],
        ['Nơi sản xuất', product.dia_diem_nguon],
        ['Sản lượng trong kỳ', `${kg(product.san_luong_kg)} kg`],
        ['Đơn vị công bố', meta.don_vi_cong_bo],
        ['Ranh giới hệ thống', du_an.ranh_gioi],
        ['Loại công bố', meta.loai_cfp],
        // Figures of a period that is open may still change after this paper has left.
        ['Trạng thái số liệu', PERIOD_STATES[du_an.trang_thai || 'DANG_LAM'] ?? du_an.trang_thai],
        ['Thời điểm tính', `${vietnamTime(meta.tinh_luc)} (engine ${meta.phien_ban_engine})`],
      ].map(([name, value]) => [cell(name), cell(value)]),
      { grid: true },
    ),
    gap(),

    heading('2. Kết quả'),
    bodyText(
      `Dấu chân carbon của sản phẩm là **${cfp(product.cfp)} kgCO₂e/kg**, tương đương ${kg(product.cfp_tan)} kgCO₂e/tấn${
        uncertainty
          ? `, trong khoảng ${cfp(uncertainty.cfp_can_duoi)} đến ${cfp(uncertainty.cfp_can_tren)} kgCO₂e/kg (độ không đảm bảo ±${pct(uncertainty.bat_dinh)})`
          : ''
      }.`,
    ),
    shares('Phạm vi', {
      'Scope 1': product.scope1,
      'Scope 2': product.scope2,
      'Scope 3': product.scope3,
      'Scope 1, nguồn sinh học': product.sinh_hoc,
    }),
    gap(),
    bodyText(
      `Nguồn hóa thạch: ${kg(land.hoa_thach)} kgCO₂e. Nguồn sinh học: ${kg(land.sinh_hoc)} kgCO₂e. Chuyển đổi sử dụng đất trực tiếp: ${
        land.dluc_da_danh_gia ? `${kg(land.bien_doi_dat ?? 0)} kgCO₂e, báo cáo riêng` : 'chưa đánh giá'
      }.`,
    ),

    heading('3. Cơ cấu phát thải'),
    shares('Lớp nguồn', product.theo_lop),
    gap(8),
    shares('Nhóm vật tư, hoạt động', product.theo_nhom),
    gap(),

    heading('4. Điểm nóng và kết quả rà soát'),
    hotspots.length
      ? table(
          [18, 62, 22, 63],
          [
            heads('Mức', 'Vật tư', 'Tỷ trọng', 'Kết luận rà soát'),
            ...hotspots.map((one) => {
              const record = judged.get(hotspotKey(code, one.tieu_de))
              return [
                cell(LEVEL_LABELS[one.muc].nhan),
                cell(one.tieu_de),
                figure(pct(one.ty_trong)),
                cell(record ? record.ket_luan || record.nhan_dinh || 'Đã ghi nhận' : 'Chưa ghi nhận'),
              ]
            }),
          ],
          { grid: true, heads: 1 },
        )
      : bodyText('Không có vật tư nào vượt ngưỡng điểm nóng.'),
    gap(),

    heading('5. Độ nhạy'),
    scenarios.length
      ? table(
          [75, 30, 30, 30],
          [
            heads(`Nhóm thay đổi ±${pct(do_nhay.bien_dong, 0)}`, 'CFP khi giảm', 'CFP khi tăng', 'Ảnh hưởng'),
            ...scenarios.map((one) => [
              cell(one.tac_nhan),
              figure(cfp(one.cfp_giam)),
              figure(cfp(one.cfp_tang)),
              cell(one.nhan),
            ]),
          ],
          { grid: true, heads: 1 },
        )
      : bodyText('Chưa có phát thải để phân tích.'),
    gap(),

    heading('6. Chất lượng dữ liệu và kiểm tra'),
    bodyText(
      `Điểm chất lượng dữ liệu của kỳ: ${showNumber(chat_luong.diem_trung_binh, 2)}/5 (${chat_luong.ket_luan}). Kiểm tra tự động: **${qa.tom_tat.ket_luan}**, đạt ${qa.tom_tat.dat}/${qa.tom_tat.tong_so} mục.`,
    ),
    open.length
      ? table(
          [60, 27, 78],
          [
            heads('Mục cần xử lý', 'Trạng thái', 'Hành động khắc phục'),
            ...open.map((one) => [cell(one.noi_dung), cell(one.trang_thai), cell(one.khac_phuc)]),
          ],
          { grid: true, heads: 1 },
        )
      : '',
    gap(),

    heading('7. Giới hạn của kết quả'),
    bodyText(
      `Kết quả dựa trên ${kg(product.so_dong_tinh)} dòng vết kiểm toán được tính; ${kg(product.so_dong_loai)} dòng không tính nằm trong workbook thẩm tra kèm lý do.`,
    ),
    ...outside.map((one) => bodyText(`Ngoài ranh giới: ${said(one.ma)} – ${said(one.mo_ta)}`)),
    gap(10),
    table(
      [82, 83],
      [
        [
          { of: paragraph('', { after: 0 }) },
          { of: center(`Ngày ${showDay(today())}`, { italic: true, after: 2, keep: true }) },
        ],
        [
          { of: center('NGƯỜI DUYỆT', { bold: true, after: 50, keep: true }) },
          { of: center('NGƯỜI LẬP', { bold: true, after: 50, keep: true }) },
        ],
        [{ of: paragraph('', { after: 0 }) }, { of: center(maker ? said(maker) : '', { bold: true }) }],
      ],
    ),
    gap(),
  ].join('')
  const parts = Object.entries(wordFile(body)).map(([name, xml]) => [name, new TextEncoder().encode(xml)])
  return zipSync(Object.fromEntries(parts) as Record<string, Uint8Array>)
}
