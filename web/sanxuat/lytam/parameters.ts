// The dialog of the process parameters.
import { toast } from './cells'

export function moCauHinh() {
  toast('…')
}
