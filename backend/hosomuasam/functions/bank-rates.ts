// The bank's exchange rates for the payment statements.
import { bankRate } from '#backend/outside/bank-rates'
import { NotConnected } from '#backend/outside/stand-ins'
import type { RateRecord } from '#records/payment-statements'
import { isDay } from '#utils/dates'
import { FunctionError, only, plainRequest, sentText } from '#backend/functions/registry'

/** Days of one request. */
const BATCH_SIZE = 100

plainRequest(
  'tyGia',
  only((ask) => ask.may('open.hosomuasam'), 'Bạn chưa được dùng app Hồ sơ mua sắm.'),
  async ({ data }) => {
    const currency = sentText(data.tien_te, 10).toUpperCase()
    // The Set removes repeated days before the limit is counted, so 150 entries naming 60
    // different days pass. Entries that fail isDay are dropped without a word; the request is
    // refused only when none is left or more than BATCH_SIZE are.
    const days = [...new Set(Array.isArray(data.ngay) ? (data.ngay as unknown[]) : [])].filter(isDay)
    if (!/^[A-Z]{3}$/.test(currency) || !days.length || days.length > BATCH_SIZE)
      throw new FunctionError('INVALID_ARGUMENT', 'Cần mã tiền tệ và các ngày cần tra.')
    const ty_gia: Record<string, RateRecord> = {}
    const problems: Record<string, string> = {}
    for (const day of days)
      try {
        const rate = await bankRate(currency, day)
        if (rate) ty_gia[day] = rate
        else problems[day] = 'ngân hàng không công bố tỷ giá'
      } catch (error) {
        // NotConnected ends the whole request and discards the rates already found. Another
        // failure stays with its own day, so the days after it are still asked.
        if (error instanceof NotConnected) throw error
        console.error('[tyGia]', error)
        problems[day] = 'không hỏi được ngân hàng — thử lại sau'
      }
    return { success: true, ty_gia, loi: problems }
  },
)
