// Page-wide names: self-correction and its revisions.
import { later, publish } from '#utils/modules'

// Names the screen's exports without importing it statically, so the page starts without its code.
publish(
  later(
    () => import('#kiemsoatvanban/corrections/screen'),
    'openTuChinh',
    'closeTuChinh',
    'chonSuaTuChinh',
    'chonTatCaTuChinh',
    'soanLaiTuChinh',
    'xuatWordTuChinh',
  ),
)
publish(later(() => import('#kiemsoatvanban/revisions/save'), 'luuBanSuaTuChinh'))
// Listing, viewing, exporting and deleting revisions share one module; saving one has its own
// above.
publish(
  later(
    () => import('#kiemsoatvanban/revisions/history'),
    'loadRevisionHistory',
    'xemBanSua',
    'wordBanSua',
    'txtBanSua',
    'xoaBanSua',
  ),
)
