// The yearly fertiliser programme, as pages take it: the screen of its tab, and the module object that comes with it.
import './fertiliser/programme'

export { view } from './fertiliser/screen'
