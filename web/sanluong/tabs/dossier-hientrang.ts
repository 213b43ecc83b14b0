// The lot's condition at each inventory, as a tab of its dossier.
import { SanluongCondition } from '#sanluong/conditions/conditions'
import { SanluongDossier } from '#sanluong/dossier'
import { showNumber } from '#utils/numbers'

// Registers the condition tab, whose badge, early loading and dated events all draw on the
// inventories that SanluongCondition holds for the lot's code.
SanluongDossier.register({
  id: 'hientrang',
  icon: '🌿',
  label: 'Hiện trạng',
  order: 3,
  badge: ({ code }) => SanluongCondition.loaded(code)?.length || '',
  ahead: ({ code }) => SanluongCondition.load(code),
  render: async (lot, context) => (await import('#sanluong/conditions/conditions-tab')).render(lot, context),
  // An inventory without a tree count still gives an event, with a text that names no number.
  events: async ({ code }) =>
    (await SanluongCondition.load(code)).map((period) => ({
      day: period.asOf,
      icon: '🌿',
      text: SanluongCondition.hasCount(period) ? `Kiểm kê: ${showNumber(period.caykk, 0)} cây` : 'Kiểm kê vườn cây',
      note: period.ghiChu,
      by: period.updatedByName,
    })),
})
