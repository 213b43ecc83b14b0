// The yearly fertiliser programme, as pages take it: the module object, the screen of its tab, the colours of the garden map,
// and a lot's history.
export { SanluongBonPhan } from './fertiliser/programme'
export { view } from './fertiliser/screen'
export { banDo, lichSuLo } from './fertiliser/status'
