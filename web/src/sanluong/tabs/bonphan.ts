// "Bón phân": the yearly fertiliser programme.
import { SanluongBonPhan } from '#sanluong/fertiliser'
import { prepare as prepareYear } from '#sanluong/fertiliser/programme'
import { _bpEnsureInit, plotsThen } from '#sanluong/set-ups'

export { view } from '#sanluong/fertiliser'

export function prepare() {
  _bpEnsureInit()
  return prepareYear()
}

export function open() {
  _bpEnsureInit()
  plotsThen(() => SanluongBonPhan.render()) // the diary tells whether a record was made at the lot
  return SanluongBonPhan.open()
}
