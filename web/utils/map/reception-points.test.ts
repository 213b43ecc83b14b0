import { expect, test } from 'vitest'
import { pointLabel } from './reception-points'

test.each<[unknown, string]>([
  ['Tổ SX 4_Quenby', 'Điểm tiếp nhận 4_Quenby'],
  ['Tổ sản  xuất 7', 'Điểm tiếp nhận 7'],
  ['VA tổ 2, TỔ 3', 'VA điểm tiếp nhận 2, Điểm tiếp nhận 3'],
  ['tổ 5. tổ 6', 'Điểm tiếp nhận 5. điểm tiếp nhận 6'],
  ['Tổng hợp', 'Tổng hợp'],
  ['Tổ trưởng', 'Tổ trưởng'],
  ['tổ giám sát, tổ  bảo vệ', 'tổ giám sát, tổ  bảo vệ'],
  ['TỔ GIÁM SÁT, Tổ Bảo vệ', 'TỔ GIÁM SÁT, Tổ Bảo vệ'],
  ['Tổ SX kỹ thuật', 'Tổ SX kỹ thuật'],
  ['Tổ SXA', 'Điểm tiếp nhận SXA'],
  [null, ''],
  [12, '12'],
])('%s is shown as %s', (stored, shown) => expect(pointLabel(stored)).toBe(shown))
