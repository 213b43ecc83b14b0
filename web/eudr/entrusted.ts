// Who was given work in traceability: pages and the server ask the same.
import type { May } from '#utils/account/rights'

/** All that somebody may be given here, beside looking. */
export const WORK = ['blending', 'lots', 'containers', 'orders', 'delivery', 'dds'].flatMap((area) =>
  ['create', 'edit', 'delete', 'approve'].map((action) => `${area}:${action}`),
)
export const isEntrusted = (may: May) => WORK.some((one) => may(`eudr.${one}`))
