// The land titles that cover the lot, as a tab of its dossier.
import { SanluongDossier } from '#sanluong/dossier'
import { SanluongSoDat } from '#sanluong/land-titles/land-titles'

// Registers the land titles tab; the titles are loaded without naming a lot, and `forLot` then
// picks those of this one.
SanluongDossier.register({
  id: 'sodat',
  icon: '📕',
  label: 'Sổ đất',
  order: 9,
  badge: ({ code }) => SanluongSoDat.forLot(code).length || '',
  ahead: () => SanluongSoDat.load(),
  render: async (lot) => (await import('#sanluong/land-titles/titles-of-lot')).render(lot),
  events: async ({ code }) => {
    // `forLot` answers at once from what is loaded, so the load comes first. Titles without an
    // issue date give no event.
    await SanluongSoDat.load()
    return SanluongSoDat.forLot(code)
      .filter(({ ngayCap }) => ngayCap)
      .map(({ ngayCap, loai, soHieu, coQuanCap }) => ({
        day: ngayCap,
        icon: SanluongSoDat.loaiOf(loai).i,
        text: `Cấp ${SanluongSoDat.loaiOf(loai).n}: ${soHieu}`,
        note: coQuanCap,
      }))
  },
})
