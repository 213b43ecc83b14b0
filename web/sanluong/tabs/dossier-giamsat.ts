// Visits to the lot, as a tab of its dossier.
import { SanluongDossier } from '#sanluong/dossier'
import { SanluongMonitoring } from '#sanluong/visits/visits'

// Registers the visits tab, whose badge, early loading and dated events all draw on what
// SanluongMonitoring holds for the lot's code.
SanluongDossier.register({
  id: 'giamsat',
  icon: '🥾',
  label: 'Giám sát',
  order: 6,
  // Reads only what is already loaded, so it stays blank before loading as well as for zero
  // visits.
  badge: ({ code }) => SanluongMonitoring.loaded(code)?.length || '',
  ahead: ({ code }) => SanluongMonitoring.load(code),
  render: async (lot, context) => (await import('#sanluong/visits/visits-tab')).render(lot, context),
  events: async ({ code }) =>
    (await SanluongMonitoring.load(code)).map(({ ngay, ketLuan, topics, noiDung, createdByName }) => ({
      day: ngay,
      icon: SanluongMonitoring.resultOf(ketLuan).i,
      text: ['Đi lô', ...topics.map((key) => SanluongMonitoring.topicOf(key).n)].join(' · '),
      note: noiDung,
      by: createdByName,
    })),
})
