// The workbook of the carbon footprint's dossier: a sheet for each part of the study, under the numbers by which the
// page's screens name them. Cells hold whole numbers and fractions; only what is shown is rounded.
import type {
  CarbonEvidence,
  CarbonLogEntry,
  DerivedFactor,
  EvidenceFile,
  FactorComponent,
  ReviewRecord,
  UnitConversion,
} from '#records/carbon'
import { factorsOf, lineList, moduleList, type PeriodData, productList, stageList } from '#nortanegreen/engine-input'
import { LAYER_NAMES } from '#nortanegreen/engine/constants'
import { meanMethodName, tinhEFDanXuat } from '#nortanegreen/engine/component-mean'
import { hotspotKey } from '#nortanegreen/engine/hotspots'
import type { RunResult } from '#nortanegreen/engine/run'
import { nhanLyDo } from '#nortanegreen/results/exclusion-labels'
import { KIND_LABELS, LEVEL_LABELS, STATUS_LABELS } from '#nortanegreen/review/review-labels'
import { PERIOD_STATES } from '#nortanegreen/rights'
import { TABLE_LABELS } from '#nortanegreen/store/entries'
import { showDay } from '#utils/dates'
import { type Column, type DossierSheet, vietnamTime, type Look, dossierSheet, type Value } from './carbon-sheets'

/**
 * Takes either JSON text or a value that is already parsed. What does not end up as an array
 * becomes an empty list, so callers can map over the result without a check: '[{"ten":"A"}]' gives
 * one row, while '{"ten":"A"}' and null give none.
 */
const json = <Row>(text: unknown): Row[] => {
  try {
    const read: unknown = typeof text === 'string' ? JSON.parse(text) : text
    // Only the outer array is checked. The rows inside are cast to the type the caller names, so
    // their fields can still be absent.
    return Array.isArray(read) ? (read as Row[]) : []
  } catch {
    // One unreadable field costs its own rows and not the whole workbook.
    return []
  }
}

/**
 * Shared by sheets 19 and 20. A review without a kind is labelled as HOTSPOT, the same default by
 * which `ofKind` sorts it, so label and sheet agree; change both together. Level and status fall
 * back to the stored code when they have no label, but the kind is read without such a fallback,
 * so a kind newly sent to these sheets needs its entry in KIND_LABELS first. A due date that
 * `showDay` turns into nothing appears as it was stored.
 */
const RA_SOAT: Column<ReviewRecord>[] = [
  ['Loại', 24, (one) => KIND_LABELS[one.loai ?? 'HOTSPOT'].nhan],
  ['Mức', 9, (one) => one.muc && (LEVEL_LABELS[one.muc]?.nhan ?? one.muc)],
  ['Nội dung rà soát', 42, (one) => one.tieu_de],
  ['Sản phẩm', 14, (one) => one.ma_san_pham || 'Toàn hệ'],
  ['Nhận định', 50, (one) => one.nhan_dinh as string],
  ['Kết luận, quyết định', 50, (one) => one.ket_luan as string],
  ['Người chủ trì', 20, (one) => one.phu_trach as string],
  ['Hạn xử lý', 12, (one) => showDay(one.han_xu_ly as string | null) || String(one.han_xu_ly ?? '')],
  ['Tình trạng', 14, (one) => one.tinh_trang && (STATUS_LABELS[one.tinh_trang] ?? one.tinh_trang)],
]

/**
 * Spreads each derived factor over as many rows as it has components, repeating the factor's own
 * columns on each of them. A factor with three components therefore shows its computed EF three
 * times, and adding up that column would count it threefold.
 */
function danXuat(factors: readonly DerivedFactor[]) {
  type Part = { factor: DerivedFactor; parts: FactorComponent[]; part?: FactorComponent }
  // `parts` is the full list and `part` the one component of this row. Each row carries the full
  // list because the computed EF needs every component, not just the one beside it.
  const rows = factors.flatMap((factor): Part[] => {
    const parts = json<FactorComponent>(factor.thanh_phan_json)
    // A factor without readable components keeps a single row with `part` unset, so it still
    // appears on the sheet, with the component columns left without a value.
    return parts.length ? parts.map((part) => ({ factor, parts, part })) : [{ factor, parts }]
  })
  // The EF is worked out again here from the components and the method, not read from a stored
  // figure. Unit conversions share one cell, a line for each: with kich_ban "A", he_so 2 and
  // y_nghia "B" the line reads "A: × 2 (B)", and without y_nghia it ends after the 2.
  return dossierSheet<Part>('18 Hệ số dẫn xuất', 'Hệ số dẫn xuất và các hệ số thành phần', rows, [
    ['Mã EF kết quả', 18, (one) => one.factor.ef_code],
    ['Tên', 30, (one) => one.factor.ten],
    ['Phương pháp', 20, (one) => meanMethodName(one.factor.phuong_phap)],
    ['EF tính được', 13, (one) => tinhEFDanXuat(one.parts, one.factor.phuong_phap), '6'],
    ['Đơn vị gốc', 14, (one) => one.factor.don_vi_goc],
    ['Đơn vị sử dụng', 14, (one) => one.factor.don_vi_dung],
    ['DQI', 7, (one) => one.factor.diem_dqi],
    ['Thành phần', 28, (one) => one.part?.ten],
    ['Mã EF thành phần', 18, (one) => one.part?.ef_code],
    ['Giá trị', 12, (one) => one.part?.gia_tri, '6'],
    ['Trọng số', 10, (one) => one.part?.trong_so],
    ['Năm', 8, (one) => one.part?.nam],
    ['Nguồn', 34, (one) => one.part?.nguon],
    [
      'Quy đổi đơn vị',
      34,
      (one) =>
        json<UnitConversion>(one.factor.quy_doi_json)
          .map((way) => `${way.kich_ban}: × ${way.he_so}${way.y_nghia ? ` (${way.y_nghia})` : ''}`)
          .join('\n'),
    ],
    ['Giả định', 40, (one) => one.factor.gia_dinh],
    ['Điều kiện thay thế', 40, (one) => one.factor.dieu_kien_thay_the],
  ])
}

/** All sheets of the dossier, from one period's records and the result that was computed on them. */
export function dossierSheets(data: PeriodData, result: RunResult): DossierSheet[] {
  // The enterprise can be absent, which is why its fields are read with `?.` below; the period
  // itself must be there.
  const { du_an, doanh_nghiep } = data
  // Figures from here are joined to the records by product code and hotspot key. A result computed
  // on other records would not fail, but would leave shares and review conclusions without their
  // match.
  const { tong_hop, san_pham, meta, bat_dinh, chat_luong, qa, phan_bo } = result
  const products = productList(data)
  const reviews = data.ra_soat
  // Keeps the order of the stored reviews. The kinds asked for below are HOTSPOT and SUA_LOI for
  // sheet 19, PHAN_BO and THEO_DOI for sheet 20; a review of a further kind would appear on
  // neither until it is named there.
  const ofKind = (...kinds: string[]) => reviews.filter(({ loai }) => kinds.includes(loai ?? 'HOTSPOT'))
  // Finds the review that belongs to a hotspot on sheet 21. Reviews of every kind go in, not just
  // those of HOTSPOT, and where several share product and title the last one in the stored order
  // wins, since a later entry replaces the earlier one in the map.
  const judged = new Map(reviews.map((one) => [hotspotKey(one.ma_san_pham, one.tieu_de), one]))
  // Indexed by product code for the last three columns of sheet 02. A product without an entry
  // gets no value there, which is different from an uncertainty of 0.
  const uncertainty = new Map(bat_dinh.theo_san_pham.map((one) => [one.ma, one]))
  // The union of the layers that occur in at least one product, in order of first appearance; each
  // becomes a column of sheet 03. If one product has layers A and B and the next B and C, the
  // columns are A, B, C, and the first product shows 0 under C.
  const layers = [...new Set(san_pham.flatMap(({ theo_lop }) => Object.keys(theo_lop)))]
  const files = data.tep_dinh_kem as EvidenceFile[]
  // One row for each attached file, so a record with two files takes two rows with the same
  // evidence code. A record without files keeps one row with `file` null, since evidence that
  // lacks its paper should still be listed.
  const evidence = data.bang_chung.flatMap((one): { one: CarbonEvidence; file: EvidenceFile | null }[] => {
    // Both ids are compared as text, so 7 and '7' match. A file whose record is not in this
    // period's evidence gets no row.
    const own = files.filter((file) => String(file.bang_chung_id) === String(one.id))
    return own.length ? own.map((file) => ({ one, file })) : [{ one, file: null }]
  })

  // Name, value and an optional look for each row of sheet 01. The look stands with the row
  // because one column mixes texts, whole numbers, decimals and shares. Direct land use change
  // says "Chưa đánh giá" until it has been assessed, so that an unknown is not read as zero; once
  // assessed, a missing figure counts as 0.
  const facts: [string, Value, Look?][] = [
    ['Doanh nghiệp', doanh_nghiep?.ten],
    ['Mã số thuế', doanh_nghiep?.ma_so_thue],
    ['Người liên hệ', doanh_nghiep?.nguoi_lien_he],
    ['Mã kỳ', du_an.ma],
    ['Tên nghiên cứu', du_an.ten],
    ['Kỳ dữ liệu', du_an.ky_du_lieu],
    ['Trạng thái của kỳ', du_an.trang_thai && (PERIOD_STATES[du_an.trang_thai] ?? du_an.trang_thai)],
    ['Ranh giới hệ thống', du_an.ranh_gioi],
    ['Loại công bố', meta.loai_cfp],
    ['Đơn vị công bố', meta.don_vi_cong_bo],
    ['Tổng sản lượng (kg)', tong_hop.tong_san_luong_kg, '0'],
    ['Tổng phát thải (kgCO₂e)', tong_hop.tong_phat_thai, '0'],
    ['CFP bình quân (kgCO₂e/kg)', tong_hop.cfp_binh_quan, '4'],
    ['Phát thải hóa thạch (kgCO₂e)', tong_hop.theo_nguon.hoa_thach, '0'],
    ['Phát thải sinh học (kgCO₂e)', tong_hop.theo_nguon.sinh_hoc, '0'],
    [
      'Chuyển đổi sử dụng đất trực tiếp (kgCO₂e, báo cáo riêng)',
      tong_hop.theo_nguon.dluc_da_danh_gia ? (tong_hop.theo_nguon.bien_doi_dat ?? 0) : 'Chưa đánh giá',
      '0',
    ],
    ['Độ không đảm bảo', bat_dinh.bat_dinh_doc_lap, '%'],
    ['Điểm chất lượng dữ liệu (trên 5)', chat_luong.diem_trung_binh, '4'],
    ['Kết luận kiểm tra', qa.tom_tat.ket_luan],
    ['Số dòng dữ liệu nguồn', meta.so_dong_nguon, '0'],
    ['Số dòng vết kiểm toán', meta.so_dong_phan_bo, '0'],
    ['Thời điểm tính', vietnamTime(meta.tinh_luc)],
    ['Phiên bản engine', meta.phien_ban_engine],
  ]

  // The numbers are typed into the names, so a sheet put in between means renumbering those after
  // it, including 18 in `danXuat`. Shares are passed as fractions: on sheet 04 a group with 250 of
  // 1,000 kg gets 0.25, and a total of 0 gives null instead of a division by zero. A group that a
  // product lacks shows 0 in that product's column. On sheet 05 only a `bao_gom` of exactly 0
  // reads as excluded; an unset one reads as included. Sheet 11 gives a reason only for lines that
  // were not counted.
  return [
    dossierSheet('01 Tổng quan', 'Tổng quan hồ sơ', facts, [
      ['Mục', 52, ([name]) => name],
      ['Giá trị', 70, ([, value]) => value, ([, , look]) => look ?? ''],
    ]),
    dossierSheet('02 Kết quả CFP', 'Dấu chân carbon theo sản phẩm', san_pham, [
      ['Mã', 12, (one) => one.ma],
      ['Sản phẩm', 26, (one) => one.nhan],
      ['Địa điểm', 24, (one) => one.dia_diem_nguon],
      ['Sản lượng (kg)', 15, (one) => one.san_luong_kg, '0'],
      ['CFP (kgCO₂e/kg)', 14, (one) => one.cfp, '4'],
      ['CFP (kgCO₂e/tấn)', 14, (one) => one.cfp_tan, '0'],
      ['Tổng phát thải (kgCO₂e)', 16, (one) => one.tong_phat_thai, '0'],
      ['Scope 1', 13, (one) => one.scope1, '0'],
      ['Scope 2', 13, (one) => one.scope2, '0'],
      ['Scope 3', 13, (one) => one.scope3, '0'],
      ['Sinh học', 13, (one) => one.sinh_hoc, '0'],
      ['Chuyển đổi đất (riêng)', 14, (one) => one.theo_nguon.bien_doi_dat, '0'],
      ['Độ không đảm bảo', 12, (one) => uncertainty.get(one.ma)?.bat_dinh, '%'],
      ['Cận dưới', 11, (one) => uncertainty.get(one.ma)?.cfp_can_duoi, '4'],
      ['Cận trên', 11, (one) => uncertainty.get(one.ma)?.cfp_can_tren, '4'],
    ]),
    dossierSheet('03 Theo lớp nguồn', 'Phát thải của sản phẩm theo lớp nguồn (kgCO₂e)', san_pham, [
      ['Mã', 12, (one) => one.ma],
      ['Sản phẩm', 26, (one) => one.nhan],
      ...layers.map((name): Column<(typeof san_pham)[number]> => [name, 22, (one) => one.theo_lop[name] ?? 0, '0']),
      ['Tổng', 16, (one) => one.tong_phat_thai, '0'],
    ]),
    dossierSheet('04 Theo nhóm', 'Phát thải theo nhóm vật tư, hoạt động (kgCO₂e)', result.diem_nong.theo_nhom, [
      ['Nhóm', 30, (one) => one.ten],
      ['Tổng', 15, (one) => one.phat_thai, '0'],
      ['Tỷ trọng', 10, (one) => (tong_hop.tong_phat_thai ? one.phat_thai / tong_hop.tong_phat_thai : null), '%'],
      ...san_pham.map(({ nhan, theo_nhom }): Column<{ ten: string; phat_thai: number }> => [
        nhan,
        16,
        (one) => theo_nhom[one.ten] ?? 0,
        '0',
      ]),
    ]),
    dossierSheet('05 Ranh giới', 'Mô-đun ranh giới', moduleList(data), [
      ['Mã', 10, (one) => one.ma],
      ['Trong ranh giới', 16, (one) => (one.bao_gom === 0 ? 'Loại trừ' : 'Bao gồm')],
      ['Mô tả, lý do loại trừ', 70, (one) => one.mo_ta],
      ['Áp dụng cho', 30, (one) => one.ap_dung],
    ]),
    dossierSheet('06 Quá trình', 'Bản đồ quá trình', stageList(data), [
      ['Bước', 8, (one) => one.buoc],
      ['Công đoạn', 28, (one) => one.ten],
      ['Đầu vào chính', 36, (one) => one.dau_vao],
      ['Đầu ra chính', 36, (one) => one.dau_ra],
      ['Biểu mẫu / bằng chứng', 28, (one) => one.bieu_mau],
      ['Chủ dữ liệu', 24, (one) => one.chu_du_lieu],
      ['Áp dụng cho', 24, (one) => one.ap_dung],
    ]),
    dossierSheet('07 Sản phẩm', 'Sản phẩm, sản lượng và tỷ lệ phân bổ', products, [
      ['Mã', 12, (one) => one.ma],
      ['Tên', 28, (one) => one.ten],
      ['Địa điểm', 26, (one) => one.dia_diem_ten],
      ['Sản lượng', 14, (one) => one.san_luong, '0'],
      ['Đơn vị', 9, (one) => one.don_vi_san_luong],
      ['Hệ số quy đổi ra kg', 12, (one) => one.he_so_quy_doi_kg],
      ['Sản lượng (kg)', 15, (one) => one.san_luong_kg, '0'],
      ['Tỷ lệ phân bổ', 11, (one) => phan_bo.ty_le[one.ma], '%'],
      ['Ghi chú', 40, (one) => one.ghi_chu],
    ]),
    dossierSheet('08 Địa điểm', 'Địa điểm', data.dia_diem, [
      ['Mã', 12, (one) => one.ma],
      ['Tên', 34, (one) => one.ten],
      ['Địa bàn', 30, (one) => one.dia_ban],
      ['Cơ cấu', 40, (one) => one.co_cau],
      ['Ghi chú', 40, (one) => one.ghi_chu],
    ]),
    dossierSheet('09 Dòng LCI', 'Kiểm kê vòng đời: dòng dữ liệu nguồn', lineList(data), [
      ['STT', 7, (_, at) => at + 1],
      ['Lớp', 24, (one) => LAYER_NAMES[one.lop ?? ''] ?? one.lop],
      ['Địa điểm', 24, (one) => one.dia_diem_ten],
      ['Sản phẩm', 12, (one) => one.san_pham_ma],
      ['Nhóm', 20, (one) => one.nhom],
      ['Vật tư / hoạt động', 34, (one) => one.ten_vat_tu],
      ['Số lượng', 14, (one) => one.so_luong, '4'],
      ['Đơn vị', 9, (one) => one.don_vi],
      ['Mã EF', 18, (one) => one.ef_code],
      ['Trạng thái', 22, (one) => one.trang_thai],
      ['Mã bằng chứng', 14, (one) => one.evidence_id],
      ['Chứng từ', 34, (one) => one.chung_tu],
      ['Chủ dữ liệu', 22, (one) => one.chu_du_lieu],
      ['Ghi chú', 40, (one) => one.ghi_chu],
    ]),
    dossierSheet('10 Hệ số phát thải', 'Thư viện hệ số phát thải', factorsOf(data), [
      ['Mã', 18, (one) => one.ma],
      ['Nguồn phát thải', 34, (one) => one.nguon_phat_thai],
      ['Giá trị (kgCO₂e)', 13, (one) => one.gia_tri, '6'],
      ['Đơn vị', 10, (one) => one.don_vi],
      ['Bất định (%)', 10, (one) => one.bat_dinh_pct],
      ['Cấp DQI', 26, (one) => one.cap_dqi],
      ['Phiên bản', 24, (one) => one.phien_ban],
      ['Phạm vi địa lý', 16, (one) => one.pham_vi_dia_ly],
      ['Nguồn', 44, (one) => one.nguon_url],
      ['Ghi chú áp dụng', 50, (one) => one.ghi_chu_ap_dung],
    ]),
    dossierSheet('11 Vết kiểm toán', 'Vết kiểm toán: từng dòng nguồn đến từng sản phẩm', result.vet_kiem_toan, [
      ['Mã vết', 12, (one) => one.audit_id],
      ['Lớp', 22, (one) => one.ten_lop],
      ['Địa điểm', 22, (one) => one.dia_diem],
      ['Sản phẩm', 12, (one) => one.ma_san_pham],
      ['Nhóm', 18, (one) => one.nhom],
      ['Vật tư / hoạt động', 30, (one) => one.ten_vat_tu],
      ['Số lượng nguồn', 14, (one) => one.so_luong_nguon, '4'],
      ['Tỷ lệ phân bổ', 10, (one) => one.ty_le_phan_bo, '%'],
      ['Số lượng phân bổ', 14, (one) => one.so_luong_phan_bo, '4'],
      ['Đơn vị', 9, (one) => one.don_vi],
      ['Mã EF', 17, (one) => one.ef_code],
      ['EF', 11, (one) => one.ef, '6'],
      ['Phạm vi', 16, (one) => one.pham_vi],
      ['Phát thải (kgCO₂e)', 14, (one) => one.phat_thai, '4'],
      ['Được tính', 9, (one) => (one.duoc_tinh ? 'Có' : 'Không')],
      ['Lý do không tính', 28, (one) => (one.duoc_tinh ? '' : nhanLyDo(one.ly_do_loai))],
      ['Mã bằng chứng', 13, (one) => one.evidence_id],
    ]),
    dossierSheet('12 Dòng không tính', 'Dòng không vào CFP, theo lý do', Object.entries(result.dong_bi_loai), [
      ['Lý do', 44, ([reason]) => nhanLyDo(reason)],
      ['Số dòng vết', 12, ([, sum]) => sum.so_dong, '0'],
    ]),
    dossierSheet('13 Chống trùng', 'Dòng tổng chỉ để đối chiếu', result.chong_trung, [
      ['Địa điểm', 28, (one) => one.dia_diem],
      ['Vật tư / hoạt động', 34, (one) => one.ten_vat_tu],
      ['Số lượng', 14, (one) => one.so_luong, '4'],
      ['Đơn vị', 9, (one) => one.don_vi],
      ['Mã EF', 18, (one) => one.ef_code],
      ['Lý do', 24, (one) => nhanLyDo(one.ly_do)],
      ['Diễn giải', 70, (one) => one.dien_giai],
    ]),
    dossierSheet('14 Kiểm tra QA', 'Kiểm tra chất lượng tự động', qa.danh_sach, [
      ['Mã', 9, (one) => one.ma],
      ['Nội dung kiểm tra', 44, (one) => one.noi_dung],
      ['Điều kiện đạt', 36, (one) => one.dieu_kien],
      ['Giá trị đo được', 20, (one) => one.gia_tri],
      ['Trạng thái', 13, (one) => one.trang_thai],
      ['Hành động khắc phục', 60, (one) => one.khac_phuc],
      ['Phụ trách', 22, (one) => one.phu_trach],
    ]),
    dossierSheet('15 Độ nhạy', 'Độ nhạy của CFP theo nhóm', result.do_nhay.kich_ban, [
      ['Sản phẩm', 12, (one) => one.ma_san_pham],
      ['Tác nhân', 30, (one) => one.tac_nhan],
      ['Tỷ trọng', 10, (one) => one.ty_trong, '%'],
      ['CFP cơ sở', 12, (one) => one.cfp_co_so, '4'],
      ['CFP khi tăng', 12, (one) => one.cfp_tang, '4'],
      ['CFP khi giảm', 12, (one) => one.cfp_giam, '4'],
      ['Biến động', 10, (one) => one.bien_dong_tuong_doi, '%'],
      ['Ảnh hưởng', 14, (one) => one.nhan],
    ]),
    dossierSheet('16 Độ không đảm bảo', 'Nguồn gây độ không đảm bảo, theo hệ số', bat_dinh.nhom, [
      ['Mã EF', 20, (one) => one.khoa],
      ['Phát thải (kgCO₂e)', 16, (one) => one.phat_thai, '0'],
      ['Tỷ trọng', 10, (one) => one.ty_trong, '%'],
      ['Bất định (%)', 11, (one) => one.bat_dinh_pct],
      ['Sai số (kgCO₂e)', 14, (one) => one.sai_so, '0'],
      ['Đóng góp sai số', 11, (one) => one.dong_gop_sai_so, '%'],
    ]),
    dossierSheet('17 Chất lượng dữ liệu', 'Điểm chất lượng theo bộ dữ liệu (1–5)', chat_luong.bo_du_lieu, [
      ['Bộ dữ liệu', 28, (one) => one.bo_du_lieu],
      ['Tỷ trọng phát thải', 11, (one) => one.ty_trong, '%'],
      ['Thời gian', 9, (one) => one.thoi_gian],
      ['Địa lý', 9, (one) => one.dia_ly],
      ['Công nghệ', 10, (one) => one.cong_nghe],
      ['Đầy đủ', 9, (one) => one.day_du],
      ['Tin cậy', 9, (one) => one.tin_cay],
      ['Điểm TB', 9, (one) => one.diem_trung_binh],
      ['Nguồn chấm', 14, (one) => one.nguon_cham],
      ['Nhận xét', 60, (one) => one.nhan_xet],
    ]),
    danXuat(data.he_so_dan_xuat as DerivedFactor[]),
    dossierSheet('19 Xác minh và sửa lỗi', 'Hotspot đã xác minh và lỗi đã sửa', ofKind('HOTSPOT', 'SUA_LOI'), RA_SOAT),
    dossierSheet(
      '20 Phân bổ và theo dõi',
      'Kiểm soát phân bổ và theo dõi cải tiến',
      ofKind('PHAN_BO', 'THEO_DOI'),
      RA_SOAT,
    ),
    dossierSheet('21 Hotspot', 'Hotspot của lần tính này', result.phan_tich_ra_soat.hotspot, [
      ['Mức đề xuất', 11, (one) => LEVEL_LABELS[one.muc].nhan],
      ['Sản phẩm', 26, (one) => one.ten_san_pham],
      ['Vật tư', 40, (one) => one.tieu_de],
      ['Tỷ trọng', 10, (one) => one.ty_trong, '%'],
      ['Phát thải (kgCO₂e)', 15, (one) => one.phat_thai, '0'],
      ['Số lần mặt bằng', 11, (one) => one.lan_mat_bang, '4'],
      ['Lý do', 50, (one) => one.ly_do_muc],
      [
        'Kết luận rà soát',
        50,
        (one) => {
          // The key has to be built by the same function as in `judged`; a title put together in
          // another way would find nothing and make a reviewed hotspot look untouched.
          const record = judged.get(hotspotKey(one.ma_san_pham, one.tieu_de))
          // The conclusion comes first, then the finding, then a bare note that a record exists.
          // `||` also passes over blank texts, so a review saved without words still reads "Đã ghi
          // nhận", while a hotspot without a review reads "Chưa ghi nhận".
          return record ? ((record.ket_luan || record.nhan_dinh || 'Đã ghi nhận') as string) : 'Chưa ghi nhận'
        },
      ],
    ]),
    dossierSheet('22 Bằng chứng', 'Bằng chứng và tệp đính kèm', evidence, [
      ['Mã bằng chứng', 16, ({ one }) => one.ma],
      ['Loại', 18, ({ one }) => one.loai],
      ['Chứng từ / nguồn', 44, ({ one }) => one.chung_tu],
      ['Chủ dữ liệu', 24, ({ one }) => one.chu_du_lieu],
      ['Ngày chứng từ', 14, ({ one }) => one.ngay_chung_tu],
      ['Tệp đính kèm', 34, ({ file }) => file?.ten_goc],
      ['Kích thước (byte)', 13, ({ file }) => file?.kich_thuoc, '0'],
      ['Mã băm SHA-256', 68, ({ file }) => file?.ma_bam],
    ]),
  ]
}

/** JSON text of a record as a line for each field. */
function truong(stored: string | null) {
  try {
    // An entry without a stored state, such as the state before an addition, is read as a record
    // without fields and gives a blank cell.
    const record = JSON.parse(stored ?? '{}') as Record<string, unknown>
    // Nested values are written as JSON, because `String` would turn an object into "[object
    // Object]". Null takes the same way, as its `typeof` is 'object': {"ten":"A","so_luong":null}
    // becomes the lines "ten: A" and "so_luong: null".
    return Object.entries(record)
      .filter(([name]) => !/^(tao|sua)_luc$/.test(name)) // the row has its time
      .map(([name, value]) => `${name}: ${typeof value === 'object' ? JSON.stringify(value) : String(value)}`)
      .join('\n')
  } catch {
    // Text that cannot be read as a record goes into the cell unchanged, so the log still shows
    // what was stored.
    return stored
  }
}
/**
 * The entries written here come after the spread and therefore win over a label of the same key.
 * `undefined` in the type makes callers allow for a table without a label; `logSheet` then shows
 * the table's stored name.
 */
const TABLES: Record<string, string | undefined> = {
  ...TABLE_LABELS,
  du_an: 'Kỳ báo cáo',
  doanh_nghiep: 'Doanh nghiệp',
  he_so_phat_thai: 'Hệ số phát thải',
}
/**
 * Keyed by the codes that log entries carry in `hanh_dong`. A code without an entry here appears
 * in the log sheet as it is stored.
 */
const ACTIONS = { THEM: 'Thêm', SUA: 'Sửa', XOA: 'Xóa', TINH: 'Lưu lần tính' }

/** Newest first. `nameOf`: what people call the record. */
export const logSheet = (entries: readonly CarbonLogEntry[], nameOf: (entry: CarbonLogEntry) => string) =>
  dossierSheet('Nhật ký', 'Nhật ký thay đổi', entries, [
    ['Thời điểm', 17, (one) => vietnamTime(one.luc)],
    ['Người thực hiện', 24, (one) => one.nguoi],
    ['Hành động', 13, (one) => ACTIONS[one.hanh_dong] ?? one.hanh_dong],
    ['Bảng', 20, (one) => TABLES[one.bang] ?? one.bang],
    ['Bản ghi', 40, nameOf],
    ['Trước', 50, (one) => truong(one.truoc)],
    ['Sau', 50, (one) => truong(one.sau)],
    ['Ghi chú', 40, (one) => one.ghi_chu],
  ])
