// Page-wide names: the company's own documents.
import { goToTab } from '#components/page/frame'
import { redraw } from '#components/screens'
import { loadInternalDocs } from '#kiemsoatvanban/internal/documents'
import { later, publish } from '#utils/modules'

// Binds the actions on internal documents to page-wide names. Loading the documents and redrawing
// are published as direct calls; list, detail and editor actions go through `later`, which gets an
// import function and the names as strings. A function renamed in one of those modules has to be
// renamed in its list here too.
publish({ switchDbSubtab: (half: string) => goToTab('database', half), updateSubtabCounts: redraw })
// The list's table looks for what is typed by itself.
publish({ loadInternalDocs, debounceInternalSearch: redraw })
// Typing in the search box needs no more than a redraw, so that name is not listed here with the
// filter.
publish(later(() => import('#kiemsoatvanban/internal/list'), 'filterInternalDocs', 'seedInternalDocs'))
publish(
  later(
    () => import('#kiemsoatvanban/internal/detail'),
    'showInternalDetail',
    'closeInternalDetailModal',
    'deleteInternalDoc',
  ),
)
publish(
  later(
    () => import('#kiemsoatvanban/internal/editor'),
    'openInternalDocModal',
    'editInternalDoc',
    'closeInternalDocModal',
    'saveInternalDoc',
    'updateIntCharCount',
    'extractInternalFileText',
    'searchRefLaws',
    'selectRefLaw',
    'removeRefLaw',
    'renderRefLawsList',
    'addRelInternalDoc',
    'removeRelInternalDoc',
    'renderRelInternalList',
  ),
)
