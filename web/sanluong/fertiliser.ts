// The yearly fertiliser programme, as pages take it: the module object, the colours of the garden map
// and a lot's history.
export { SanluongBonPhan } from './fertiliser/programme'
export { banDo, lichSuLo } from './fertiliser/status'
