/*
 * Checks how catalog panels and ledger lines merge into holding periods, and how the state of a
 * period is read from its records. The fixtures share one panel code, team and session, so only
 * worker and dates decide what joins.
 */
import { expect, test } from 'vitest'
import type { AssignmentLine } from '#records/assignments'
import type { Panel } from '#records/panels'
import { holdingOf, holdings } from './holding'

const now = '2026-10-10'
const panel = (ngay_hieuluc: string, ngay_hethieuluc: string | null = null, more: Partial<Panel> = {}): Panel => ({
  idvc_phancao: 'L_A01',
  idnhanvien: 'CN1',
  idphiencao: 'A',
  idbophan: 'J.1',
  ngay_hieuluc,
  ngay_hethieuluc,
  ...more,
})

// An end day still belongs to the period: one that ends on 2026-10-10 itself is open, and its last
// day stays empty. In the fourth row the record with the later end has no reason, so the older
// record's reason does not turn the state into "closed".
test.each([
  [[panel('2026-10-11')], 'chua_toi', ''],
  [[panel('2026-01-01', '2026-05-31'), panel('2026-06-01', now)], 'active', ''],
  [[panel('2026-01-01', '2026-10-09', { ketThucLyDo: 'ngung' })], 'closed', '2026-10-09'],
  [
    [panel('2026-01-01', '2026-10-09'), panel('2025-01-01', '2025-12-31', { ketThucLyDo: 'moi' })],
    'het_hl',
    '2026-10-09',
  ],
])('state of a holding period %#', (holding, trangThai, denNgay) =>
  expect(holdingOf(holding, now)).toMatchObject({ trangThai, denNgay }),
)

test('the ledger knows of changes within a period, the catalog of what was before the ledger', () => {
  const line = (idnhanvien: string, tuNgay: string, denNgay: string | null) =>
    ({
      phanCaoId: 'L_A01',
      phien: 'A',
      toId: 'J.1',
      idnhanvien,
      tuNgay,
      denNgay,
      trangThai: denNgay ? 'closed' : 'active',
    }) as AssignmentLine
  const panels = [
    panel('2025-01-01', '2025-06-30'),
    panel('2025-07-01', '2025-12-31'), // another area, the same tapper
    panel('2026-01-01', null, { idnhanvien: 'CN2' }), // taken over from CN1 in May
  ]
  const lines = [
    line('CN1', '2026-01-01', '2026-04-30'),
    line('CN3', '2026-05-01', '2026-04-30'), // given and taken back on one day
    line('CN2', '2026-05-01', null),
  ]
  const shown = holdings(panels, lines).map((holding) => {
    const { tuNgay, denNgay } = holdingOf(holding, now)!
    return `${holding[0]!.idnhanvien} ${tuNgay}–${denNgay}`
  })
  // CN1's three records join because each begins the day after the one before it ends. The catalog
  // record of CN2 has no end before 2026-05-01, CN2's first ledger day, so the ledger line
  // replaces it.
  expect(shown).toEqual(['CN2 2026-05-01–', 'CN1 2025-01-01–2026-04-30'])
})
