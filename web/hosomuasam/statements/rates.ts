// The bank's exchange rates of the payment days, looked up at the server and filled into the lines.
import { showToast } from '#components/toast'
import { reasonOf } from '#utils/reason'
import { dayFirst } from '#hosomuasam/core/dates'
import { RATE_KIND_NAMES } from '#hosomuasam/statements/constants'
import type { RateRecord } from '#records/payment-statements'
import { postFunction } from '#utils/server/functions'
import { fillRates, rateKey, currencyOf } from './core/statement'
import { statementPage, changeStatement } from './statements'

/**
 * ty_gia and loi are both keyed by day: one answer can bring rates for some days and reasons for
 * others. error is read when success is missing or false.
 */
interface RateAnswer {
  success?: boolean
  ty_gia?: Record<string, RateRecord>
  loi?: Record<string, string>
  error?: string
}

/** `overwrite`: also lines that have a rate. */
export async function traTyGiaBk(overwrite = false) {
  // The id is held so that the rates go to this statement, even if another is opened during the
  // requests.
  const { statement, statementId: id } = statementPage
  if (!statement) return
  // Days by currency, without repeats: three USD lines, two of them paid on the same day, ask for
  // two days in one request.
  const days = new Map<string, Set<string>>()
  for (const line of statement.dong) {
    const currency = currencyOf(line)
    if (currency === 'VND' || !line.ngay_tt) continue
    days.set(currency, (days.get(currency) ?? new Set()).add(line.ngay_tt))
  }
  if (!days.size) return showToast('Không có dòng ngoại tệ nào có ngày thanh toán', 'error')
  const found: Record<string, RateRecord> = {}
  let failed = ''
  try {
    for (const [tien_te, date] of days) {
      const answer = await postFunction<RateAnswer>('tyGia', { ngay: [...date], tien_te })
      if (!answer.success) throw new Error(answer.error || 'máy chủ không trả lời đúng dạng')
      // Two currencies can share a day, so the currency is part of the key.
      for (const [day, rate] of Object.entries(answer.ty_gia ?? {})) found[rateKey(day, tien_te)] = rate
      for (const [day, why] of Object.entries(answer.loi ?? {}))
        showToast(`Tỷ giá ${tien_te} ngày ${dayFirst(day)}: ${why}`, 'error')
    }
  } catch (error) {
    console.error(error)
    failed = reasonOf(error)
  }
  let filled = 0
  const saved = await changeStatement(id, (now) => {
    // Rates found before a failure are kept, but no line is filled then: if USD succeeds and EUR
    // fails, the USD rates are stored and the lines stay as they were.
    now.vcb = { ...now.vcb, ...found }
    if (!failed) filled = fillRates(now, overwrite)
  })
  if (failed) return showToast(`Không tra được tỷ giá: ${failed}`, 'error')
  if (!saved) return
  const kind = RATE_KIND_NAMES[statement.loai_ty_gia]?.toLowerCase() ?? statement.loai_ty_gia
  showToast(
    `Đã tra tỷ giá Vietcombank (${kind}); điền ${filled} dòng. Dòng đã có tỷ giá khác VCB được báo ở Kiểm tra.`,
    'info',
  )
}
