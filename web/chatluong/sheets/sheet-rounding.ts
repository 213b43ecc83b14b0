// A check for the console: which stored results read differently since all of them are rounded half up.
import { hasValue, SVR_INDICATORS } from '#chatluong/terms/core/indicators'
import { fmtHalfUp } from './round'
import { testsSVR } from './sheets'

/**
 * Writes each value both ways and keeps those whose texts differ. The list is empty when no
 * results are loaded and also when nothing changed; only the warning tells which.
 */
export function previewRoundingChanges() {
  if (!testsSVR.length) {
    console.warn('Chưa tải kết quả KN — mở tab Kiểm Nghiệm SVR rồi chạy lại.')
    return []
  }
  // An indicator without a definition has no columns and adds nothing.
  const changes = testsSVR.flatMap(({ indicator, testDate, rows = [] }) =>
    (SVR_INDICATORS[indicator as keyof typeof SVR_INDICATORS]?.columns ?? [])
      .filter(({ decimals }) => decimals !== undefined)
      .flatMap(({ field, decimals }) =>
        rows.flatMap((row) => {
          const value = row[field]
          if (row.archived || !hasValue(value) || !Number.isFinite(value)) return []
          // toFixed rounds the binary value, which can lie just under the written one: 1.005 with
          // two decimals gives 1.00, while half up reads 1.01.
          const before = (value as number).toFixed(decimals)
          const now = fmtHalfUp(value, decimals)
          const { lot, sampleNo } = row
          return before === now
            ? []
            : [
                {
                  ngayTN: testDate,
                  chiTieu: indicator,
                  lo: lot,
                  mauSo: sampleNo,
                  cot: field,
                  giaTriTho: value,
                  cu: before,
                  moi: now,
                },
              ]
        }),
      ),
  )
  if (!changes.length) console.warn('✓ Không dòng nào đổi số hiển thị.')
  else {
    console.warn(`${changes.length} dòng đổi số sau khi thống nhất làm tròn nửa lên:`)
    console.table(changes)
    // A lot counts once for each indicator, however many of its rows or columns changed.
    const lots = [...new Set(changes.map(({ chiTieu, lo }) => `${chiTieu} · lô ${lo}`))]
    console.warn(`Ảnh hưởng ${lots.length} (chỉ tiêu × lô): ${lots.join(', ')}`)
  }
  return changes
}
