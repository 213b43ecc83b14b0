// Whose figures the assistant tells somebody, by the name of a position.
import type { Level } from '#utils/assistant/protocol'
import { unaccented } from '#utils/text'

/** Until somebody has chosen: the board sees the company, who leads a department or a team his own unit. */
export function levelByName(name: string): Level {
  const key = unaccented(name)
  if (/^((pho )?(tong )?giam doc|(pho )?chu tich|thanh vien hoi dong)/.test(key)) return 'congty'
  return /^(truong phong|chanh van phong|doi truong|quan doc|truong ban|truong tram)/.test(key) ? 'donvi' : ''
}
