// Files that belong to the lot, as a tab of its dossier.
import { SanluongDossier } from '#sanluong/dossier'
import { SanluongLoDocs } from '#sanluong/lot-documents/lot-documents'

// Registers the documents tab, whose badge, early loading and dated events draw on what
// SanluongLoDocs holds for the lot's code.
SanluongDossier.register({
  id: 'tailieu',
  icon: '📎',
  label: 'Tài liệu',
  order: 7,
  // Blank both before loading and when the lot has no documents.
  badge: ({ code }) => SanluongLoDocs.loaded(code)?.length || '',
  ahead: ({ code }) => SanluongLoDocs.load(code),
  render: async (lot, context) => (await import('#sanluong/lot-documents/documents-tab')).render(lot, context),
  events: async ({ code }) =>
    (await SanluongLoDocs.load(code)).map(({ ngay, loai, ten, nguoi }) => ({
      day: ngay,
      icon: SanluongLoDocs.kindOf(loai).i,
      text: `Đính kèm: ${ten}`,
      by: nguoi,
    })),
})
