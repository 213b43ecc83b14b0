// The wallet of whoever is signed in.
import { empty } from '#components/screens'
import { whenPageReturns } from '#utils/lists/coming-back'
import { me } from '#utils/me'
import { page } from '#nhienlieu/page'
import { failedReads, walletTrouble } from './load'
import { walletStatement, veViChiTiet } from './statement'

/**
 * Kept outside view, so the month someone chose is still in front when they come back to the tab.
 */
let statement: ReturnType<typeof walletStatement> | undefined

export async function open() {
  statement ??= walletStatement(me.id)
  await statement.read()
}
// Does nothing until the tab has been opened once.
whenPageReturns(() => statement?.read())

export function view() {
  const { viToi } = page
  if (viToi && statement) return [walletTrouble('viToi'), veViChiTiet(viToi, statement, true)]
  // Asked before the message below: a failed read must not tell someone that they have no wallet.
  if (failedReads.viToi) return walletTrouble('viToi')
  return empty('Bạn chưa có ví nhiên liệu.', 'Quản lý trạm sẽ mở ví khi cấp nhiên liệu hoặc phát thẻ cho bạn.', '👛')
}
