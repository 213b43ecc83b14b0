// The fertiliser that a lot was to get and got, as a tab of its dossier.
import { SanluongDossier } from '#sanluong/dossier'
import { lichSuLo } from '#sanluong/fertiliser'

SanluongDossier.register({
  id: 'bonphan',
  icon: '🧪',
  label: 'Bón phân',
  order: 12,
  render: async ({ code }) => {
    const [{ lotHistoryView }, history] = await Promise.all([
      import('#sanluong/fertiliser/lot-history'),
      lichSuLo(code),
    ])
    return () => lotHistoryView(history)
  },
})
