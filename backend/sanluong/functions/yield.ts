// Harvest and yield: figures of any period, the yearly tables built anew, and the import from the weighbridge system.
import { setImmediate as breathe } from 'node:timers/promises'
import { NotConnected } from '#backend/outside/stand-ins'
import { corrected, importHarvest } from '#backend/sanluong/jobs/harvest'
import { rebuildYield } from '#backend/sanluong/jobs/yield'
import { harvestByDay, lotYield, returnedLatex } from '#backend/sanluong/jobs/yield-reckoning'
import { mayInFactory } from '#backend/sanxuat/rules/factory-rights'
import { type FactoryCode, factories } from '#records/factories'
import { addDays, isDay, lastDay, showDay } from '#utils/dates'
import {
  adminsOnly,
  askerOf,
  callable,
  FunctionError,
  only,
  plainRequest,
  staffOnly,
  sentText,
} from '#backend/functions/registry'

function period(from: unknown, to: unknown) {
  if (!isDay(from) || !isDay(to) || from > to)
    throw new FunctionError('INVALID_ARGUMENT', 'Khoảng ngày không hợp lệ (YYYY-MM-DD, từ ngày ≤ đến ngày).')
  return { from, to }
}

plainRequest('sanluongYieldByLot', staffOnly, async (call) => {
  const { data, backend } = call
  const { from, to } = period(data.from, data.to)
  const cutoff = isDay(data.cutoff) || data.cutoff === '' ? data.cutoff : undefined
  const { weighings, harvest, deliveries, ...totals } = await lotYield(backend, { from, to, cutoff })
  return { success: true, ...totals, dem: { weighings, harvest, deliveries } }
})

plainRequest('recomputeLoYieldNow', adminsOnly, async (call) => {
  return { success: true, ...(await rebuildYield(call.backend)) }
})

callable('sanluongQuiTraCN', staffOnly, (call) => returnedLatex(call.backend, period(call.data.from, call.data.to)))

/** Always added up from the records as they are, so `force` has nothing to do here. */
callable('sanluongHarvestSummary', staffOnly, async (call) => {
  const [year, months] = [Number(call.data.year), Number(call.data.monthsCount ?? 12)]
  if (!Number.isInteger(year) || year < 2000 || year > 2100 || !(months >= 1 && months <= 12))
    throw new FunctionError('INVALID_ARGUMENT', 'Năm hoặc số tháng không hợp lệ.')
  const to = lastDay(`${year}-${String(Math.floor(months)).padStart(2, '0')}`)
  return { days: await harvestByDay(call.backend, { from: `${year}-01-01`, to }) }
})

/** Garden administrators, and those at the factories to whom the page shows the button. */
const importersOnly = only(
  (ask) => ask.may('garden.manage') || mayInFactory(ask, 'tiepnhan', 'create'),
  'Bạn không có quyền đồng bộ dữ liệu WEX.',
)

/** The area that a unit code means: a factory's is the one where it receives. */
function areaOf(code: string) {
  if (!code || code === 'ALL') return ''
  const area = Object.hasOwn(factories, code) ? factories[code as FactoryCode].area : code
  if (area !== 'A01' && area !== 'A02') throw new FunctionError('INVALID_ARGUMENT', `Mã đơn vị không hợp lệ: ${code}`)
  return area
}

/** Days that are compared in one go: all years of tickets would keep everybody waiting. */
const BATCH_DAYS = 62
const DAYS_AROUND = 7

callable('syncWexHarvestData', importersOnly, async (call) => {
  const { dvcs, ngay1, ngay2, clearExisting } = call.data
  const area = areaOf(sentText(dvcs).toUpperCase())
  const range = { ...period(ngay1, ngay2), area, clear: clearExisting === true }
  const ask = askerOf(call)
  // What the weighbridge has forgotten by then would go out of the pay of former months.
  if (range.clear && range.from < corrected() && !ask.may('garden.manage'))
    throw new FunctionError(
      'PERMISSION_DENIED',
      `Phiếu trước ngày ${showDay(corrected())} đã vào lương: nhờ người quản lý vườn cây xóa phiếu không còn trên WEX.`,
    )
  const done = { added: 0, changed: 0, removed: 0, replaced: 0, left: 0, harvest: 0, purchases: 0 }
  let next = range.from
  try {
    while (next <= range.to) {
      const last = [addDays(next, BATCH_DAYS - 1), range.to].sort()[0]!
      // A truck may have gone from the last days of one piece to the first ones of the next.
      const around = next > range.from ? addDays(next, -DAYS_AROUND) : undefined
      const one = await importHarvest(call.backend, { ...range, from: next, to: last, around, until: range.to })
      for (const name of Object.keys(done) as (keyof typeof done)[]) done[name] += one[name]
      next = addDays(last, 1)
      await breathe()
    }
    const { added, changed, removed, replaced, left, harvest, purchases } = done
    const parts = [
      added && `${added} phiếu mới`,
      changed && `${changed} phiếu sửa`,
      removed && `${removed} phiếu xóa`,
      replaced && `${replaced} dòng Excel thôi tính vì WEX đã có`,
      left && `giữ nguyên ${left} ngày mà WEX không còn phiếu nào`,
    ].filter(Boolean)
    return {
      success: true,
      message: `Đồng bộ WEX xong: ${parts.join(', ') || 'không có gì thay đổi'}`,
      harvestImported: harvest,
      purchaseImported: purchases,
      daysKept: left,
    }
  } catch (error) {
    if (error instanceof NotConnected) return { success: false, message: error.message }
    console.error('[wex]', error)
    const since = next > range.from ? `Đã đồng bộ đến ${showDay(addDays(next, -1))}. Từ đó không` : 'Không'
    return { success: false, message: `${since} lấy được dữ liệu từ WEX, số liệu đang có được giữ nguyên.` }
  }
})
