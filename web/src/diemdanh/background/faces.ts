/*
 * Brings in face matching at once, while the liveness check is left to be imported through its two
 * published names.
 */
import '#diemdanh/faces/device-list'
import '#diemdanh/faces/matching'
import '#diemdanh/faces/success'
import { later, publish } from '#utils/modules'

publish(later(() => import('#diemdanh/faces/liveness'), 'startLivenessCheck', 'cancelLivenessCheck'))
