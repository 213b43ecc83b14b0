// The farming tasks of a lot and what supervisors wrote of them, as a tab of its dossier.
import { SanluongDossier } from '#sanluong/dossier'
import { page } from '#sanluong/farming/calendar'
import { _nvEnsureInit } from '#sanluong/set-ups'

SanluongDossier.register({
  id: 'nongvu',
  icon: '🌱',
  label: 'Nông vụ',
  order: 11,
  render: async ({ key }) => {
    if (!page) _nvEnsureInit() // nobody has opened the calendar yet
    const { lotYear } = await import('#sanluong/farming/lot-year')
    return lotYear(key)
  },
})
