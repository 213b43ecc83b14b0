// The dossier of a lot as a workbook: its record, its panels, its open alerts.
import { SanluongAlerts } from '#sanluong/alerts/alerts'
import { alertHolder } from '#sanluong/alerts/core/alert-rules'
import { plantingYear } from '#sanluong/lots/core/lot-entries'
import { SchemaRender } from '#sanluong/lots/lot-schema'
import { dayOf, showDay } from '#utils/dates'
import { type Cell, saveSheets } from '#utils/papers/excel'
import { round } from '#utils/numbers'
import { type DossierContext, type DossierRecord, panelCode, visiblePanels } from './record'

/** "HoSoLo_VA10.12022.xlsx": signs that some file systems refuse become underscores. */
export const workbookName = (beginning: string, code: string) =>
  `${beginning}${code.replace(/[^A-Za-z0-9_.-]/g, '_')}.xlsx`

/**
 * Only builds the rows and saves nothing, so the content can be checked without a file.
 */
export function dossierSheets(lot: DossierRecord, context: Partial<DossierContext>) {
  // While the yields are still loading their answer has neither `qk` nor `ns`; the defaults then
  // give a total of 0 and an empty yield.
  const {
    lo,
    mapArea,
    plots,
    alerts,
    yield: { qk = 0, ns = 0 },
  } = lot
  // Already reduced to what the person may see. The count in the first sheet and the rows of the
  // second both come from it, so they agree but may be fewer than the lot has.
  const panels = visiblePanels(lot, context).list
  const derived = (name: string, value: Cell): Cell[] => ['Số liệu dẫn xuất', name, value]
  // The spread comes first, so that the worked-out planting year replaces the stored one.
  const record = { ...lo, namTrong: plantingYear(lo) }
  // A map area or yield of 0 becomes an empty cell, since it means unknown, while the total stays
  // 0. A worker's name written on the panel goes before the one looked up by `idnhanvien`.
  return [
    {
      name: 'Ly lich lo',
      rows: [
        ...SchemaRender.sheetVertical('lo', record),
        [],
        derived('Diện tích bản đồ (ha)', mapArea ? round(mapArea, 2) : ''),
        derived('Số mảnh bản đồ', plots.length),
        derived('Số phần cạo', panels.length),
        derived('Quy khô lũy kế (kg)', round(qk)),
        derived('Năng suất (kg/ha)', ns ? round(ns, 1) : ''),
      ] as Cell[][],
    },
    {
      name: 'Phan cao',
      rows: [
        ['Mã phần cạo', 'Loại', 'Phiên', 'Công nhân', 'Diện tích', 'Ngày hiệu lực'],
        ...panels.map((panel): Cell[] => [
          panelCode(panel),
          panel.nhom,
          panel.idphiencao,
          panel.ten_congnhan || context.workerName?.(panel.idnhanvien) || '',
          panel.dien_tich,
          dayOf(panel.ngay_hieuluc),
        ]),
      ] as Cell[][],
    },
    {
      name: 'Canh bao',
      rows: [
        ['Loại', 'Trạng thái', 'Mô tả', 'Ngày tạo', 'Hạn xử lý', 'Người xử lý'],
        ...alerts.map((alert): Cell[] => [
          SanluongAlerts.typeOf(alert.alertType).n,
          SanluongAlerts.statusOf(alert.status).n,
          alert.note,
          showDay(alert.createdAt),
          alert.dueDate,
          alertHolder(alert).assignedToName,
        ]),
      ] as Cell[][],
    },
  ]
}

/**
 * The lot and context are passed as they stand; only the code is altered for the file name, so
 * "A/1" gives "HoSoLo_A_1.xlsx".
 */
export const exportDossier = (lot: DossierRecord, context: Partial<DossierContext>) =>
  saveSheets(dossierSheets(lot, context), workbookName('HoSoLo_', lot.code))
