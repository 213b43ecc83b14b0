// The wallet of whoever is signed in.
import { empty } from '#components/screens'
import { whenBack } from '#utils/lists/coming-back'
import { me } from '#utils/me'
import { page } from '#nhienlieu/page'
import { hong, walletTrouble } from './load'
import { saoKe, veViChiTiet } from './statement'

let statement: ReturnType<typeof saoKe> | undefined

export async function open() {
  statement ??= saoKe(me.id)
  await statement.read()
}
whenBack(() => statement?.read())

export function view() {
  const { viToi } = page
  if (viToi && statement) return [walletTrouble('viToi'), veViChiTiet(viToi, statement, true)]
  if (hong.viToi) return walletTrouble('viToi')
  return empty('Bạn chưa có ví nhiên liệu.', 'Quản lý trạm sẽ mở ví khi cấp nhiên liệu hoặc phát thẻ cho bạn.', '👛')
}
