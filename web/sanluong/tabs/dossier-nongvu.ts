// The farming tasks of a lot and what supervisors wrote of them, as a tab of its dossier.
import { SanluongDossier } from '#sanluong/dossier'

SanluongDossier.register({
  id: 'nongvu',
  icon: '🌱',
  label: 'Nông vụ',
  order: 11,
  render: async ({ key }) => (await import('#sanluong/farming/lot-year')).lotYear(key),
})
