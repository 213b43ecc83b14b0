// "Bón phân": the yearly fertiliser programme.
import { SanluongBonPhan } from '#sanluong/fertiliser'
import { whenPlotsRead } from '#sanluong/when-read'

export { view } from '#sanluong/fertiliser'
export { prepare } from '#sanluong/fertiliser/programme'

export function open() {
  whenPlotsRead(() => SanluongBonPhan.render()) // the diary tells whether a record was made at the lot
  return SanluongBonPhan.open()
}
