// The forecast and the impact of planning as a workbook.
import { doiTenTat } from '#sanluong/core/names'
import { showAlert } from '#components/dialog'
import { NAM_DAU } from '#sanluong/tracking/constants'
import { saveSheets } from '#utils/papers/excel'
import { round } from '#utils/numbers'
import type { PlanningLoss } from './core/forecast'
import { planningLinks, SanluongDuBao } from './forecast'

/**
 * A whole of 0 gives 0 instead of NaN or Infinity.
 */
export const percentOf = (part: number, whole: number) => (whole ? (part / whole) * 100 : 0)

export async function exportForecast() {
  // Without links the forecast would have nothing but zeros, so the user gets a message and no
  // workbook is saved.
  if (!planningLinks().length) return showAlert('Chưa có dữ liệu quy hoạch để dự báo.')
  const { rows, goc } = SanluongDuBao.duBao()
  const { nam, doi } = SanluongDuBao.tacDong()
  // Shared by the sheets by year and by team, so that both keep the same units: 8250 kg becomes 8
  // tonnes.
  const figures = ({ ha, kg, cay }: PlanningLoss) => ({
    'Diện tích (ha)': round(ha, 2),
    'Sản lượng mất (tấn/năm)': Math.round(kg / 1000),
    'Số cây cạo': cay,
  })
  // The suffixes (DT) and (SL) keep the two percentage columns apart: with equal keys, the later
  // one would overwrite the earlier in the row object. Worker counts are distinct within a row
  // only, so adding up rows can count a person twice.
  await saveSheets(
    [
      {
        name: 'Dự báo sản lượng',
        rows: rows.map((row) => ({
          Năm: row.nam,
          'DT khai thác (ha)': round(row.ha, 2),
          [`% so ${NAM_DAU} (DT)`]: round(percentOf(row.ha, goc.ha), 1),
          'Sản lượng (tấn)': Math.round(row.kg / 1000),
          [`% so ${NAM_DAU} (SL)`]: round(percentOf(row.kg, goc.kg), 1),
          'NS b/q (kg/ha)': Math.round(row.ns),
        })),
      },
      {
        name: 'Tác động theo năm',
        rows: nam.map((row) => ({
          'Năm bàn giao': row.nam,
          'Số lô': row.lo.size,
          ...figures(row),
          'Công nhân ảnh hưởng': row.cn.size,
        })),
      },
      {
        name: 'Tác động theo đội',
        rows: doi.map((row) => ({
          Đội: doiTenTat(row.doi) || row.doi,
          'Số lô mất': row.lo.size,
          ...figures(row),
          'Công nhân': row.cn.size,
        })),
      },
    ],
    'du-bao-san-luong-quy-hoach.xlsx',
  )
}
