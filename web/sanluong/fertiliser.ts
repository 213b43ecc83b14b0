// The yearly fertiliser programme, as pages take it: the screen of its tab, and the module object, which also colours the
// garden map and tells a lot's history.
import './fertiliser/status'

export { SanluongBonPhan } from './fertiliser/programme'
export { view } from './fertiliser/screen'
