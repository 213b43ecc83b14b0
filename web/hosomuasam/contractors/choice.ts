// Who gets the contract: one of the quoting firms, or somebody from the book.
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import {
  countNegotiatedPrices,
  firmOfPrices,
  contractorFromQuotation,
  accountsToCheck,
} from '#hosomuasam/core/contractors'
import { asNumber } from '#hosomuasam/core/numbers'
import { goiMoi } from '#hosomuasam/core/package'
import { on } from '#hosomuasam/events'
import { showDialog } from '#hosomuasam/messages'
import { isLocked, henLuu, page } from '#hosomuasam/page'
import type { Contractor, ProcurementPackage } from '#records/procurement'
import { me } from '#utils/me'

/** Prices that were negotiated already are replaced only on demand. */
export function chonNhaThauTuBaoGia(j: number) {
  // The package is held in a constant, so that finish can tell after the question whether it is
  // still the open one. The index counts from 0, the messages from 1.
  const pack = page.package
  const quotation = pack?.bao_gia[j]
  if (!pack || !quotation?.ten?.trim()) return
  const { ncc, canKiem } = contractorFromQuotation(quotation, page.contractors, me.id)
  // The contractor is set before the question is asked: the answer decides about the prices only.
  Object.assign(pack, { ncc, ncc_can_kiem: canKiem })
  henLuu()
  redraw()
  const others = countNegotiatedPrices(pack, j)
  if (!others) return finish(pack, j, true)
  showDialog(
    'Ghi đè đơn giá nhà thầu?',
    `Cột “Đơn giá NT” đã có ${others} dòng khác giá báo giá ${j + 1} (có thể là giá sau thương thảo).`,
    [
      { label: `Chép giá báo giá ${j + 1}`, look: 'main', run: () => finish(pack, j, true) },
      { label: 'Giữ giá đang có', run: () => finish(pack, j, false) },
    ],
  )
}

/**
 * Ends the choice of a quotation, with or without a question before it.
 */
function finish(pack: ProcurementPackage, j: number, copies: boolean) {
  if (page.package !== pack) return // another one was opened meanwhile
  // A line that this quotation leaves blank or at 0 keeps the price it has: with j = 1 and g =
  // [100, '', 90], dg stays as it was.
  if (copies) for (const line of pack.items) if (asNumber(line.g?.[j]) > 0) line.dg = line.g[j]!
  henLuu()
  redraw()
  const { ncc } = pack
  // Phone and position are not counted among the blanks.
  const blank = [ncc.dc, ncc.mst, ncc.dd, ncc.tk, ncc.nh].filter((value) => !value).length
  showToast(
    `Nhà thầu: ${ncc.ten_thuong}.` +
      (copies ? ` Đã chép đơn giá báo giá ${j + 1}.` : '') +
      (blank ? ` Còn ${blank} ô thông tin trống — điền tay (báo giá không ghi).` : ''),
    blank ? 'warning' : 'info',
  )
}

function takeFromBook(id: string) {
  const entry = page.contractors.find((one) => one.id === id)
  if (!page.package || !entry) return
  // The keys of a new package's contractor decide what is copied, so the entry's id and its notes
  // of who saved it stay behind. Details the entry lacks become empty texts.
  const keys = Object.keys(goiMoi(undefined).ncc) as (keyof Contractor)[]
  const ncc = Object.fromEntries(keys.map((key) => [key, entry[key] ?? ''])) as unknown as Contractor
  const toCheck = accountsToCheck(entry, page.package.bao_gia, me.id)
  Object.assign(page.package, { ncc: { ...ncc, dd_xh: ncc.dd_xh || 'Ông' }, ncc_can_kiem: toCheck })
  henLuu()
  redraw()
  // Unlike the choice of a quotation, this one leaves the unit prices alone, so they may still be
  // another firm's.
  const other = firmOfPrices(page.package, entry)
  if (other)
    showToast(`Cột “Đơn giá NT” đang là giá của ${other}, không phải của ${entry.ten_thuong || entry.ten}.`, 'error')
  if (!toCheck.length) return
  const who = page.people.find(({ id }) => id === entry.sua_boi)?.ten ?? 'người khác'
  showToast(`Số tài khoản này do ${who} lưu vào danh bạ — đối chiếu với báo giá có dấu trước khi dùng.`, 'warning')
}

// Quotations come as "bg:" and their index, so "bg:1" is the second one; other values are ids of
// the book.
on<HTMLSelectElement>('change', '#chonNhaThau', (select) => {
  const { value } = select
  // Emptied before the lock is looked at, so that a refused choice does not stay on display, and
  // the same entry can be chosen twice running.
  select.value = '' // the fields show who was chosen
  if (isLocked() || !value) return
  if (value.startsWith('bg:')) chonNhaThauTuBaoGia(Number(value.slice(3)))
  else takeFromBook(value)
})
