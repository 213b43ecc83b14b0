// What else can be done with the sample book: hide and restore samples, delete those of a day, number them anew, look for
// lots that wait in vain.
import { button } from '#components/button'
import { menuButton } from '#components/page/menu'
import { mayEditSampleQuantity } from '#chatluong/sampling/sampling-rights'
import { me } from '#utils/me'
import { filteredSamples, bookButtons, printNhanMauLuu, sampleActions } from './sample-list'
import { deleteAllSamplesByDate, deleteSample, restoreSample } from './sample-removal'

sampleActions.push(({ id, deletedAt }) =>
  deletedAt ? undefined : { label: '🏷️ In nhãn mẫu lưu', run: () => printNhanMauLuu('SVR', id) },
)
// Each function is asked with the sample of a row and answers undefined when it has nothing to
// offer. Whoever may not write gets neither entry; for the others the deletion mark decides
// between restoring and deleting.
sampleActions.push(({ id, deletedAt }) => {
  if (!me.writes) return undefined
  return deletedAt
    ? { label: '↩ Khôi phục mẫu', run: () => restoreSample(id) }
    : { label: '🗑️ Xóa mẫu', run: () => deleteSample(id), danger: true, apart: true }
})

// `filteredSamples()` is called on the press, so the labels follow the filter as it stands at that
// moment.
bookButtons.push(() =>
  button('🏷️ In nhãn', () => printNhanMauLuu('SVR', '', filteredSamples()), {
    title: 'In nhãn mẫu lưu của các lô đang hiện',
  }),
)

/**
 * A function, not a fixed list, so that the rights are asked at each drawing. The review of stuck
 * lots and the renumbering are imported only when chosen, which keeps their code out of the first
 * load.
 */
const items = () => [
  ...(mayEditSampleQuantity()
    ? [
        {
          label: '🔓 Rà soát lô kẹt',
          run: async () => (await import('#chatluong/verdicts/stuck-lots')).openStuckLotReview(),
        },
      ]
    : []),
  ...(me.may('laboratory.canDelete')
    ? [
        { label: '🔢 Mã hóa lại số P.KN', run: async () => (await import('./sample-recode')).openRecodePKN() },
        { label: '🗑️ Xóa các mẫu của ngày đang chọn', run: deleteAllSamplesByDate, danger: true, apart: true },
      ]
    : []),
]

bookButtons.push(() => menuButton('Việc khác với sổ', items(), 'btn btn-outline-secondary'))
