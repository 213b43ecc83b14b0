// Page-wide names: the register of laws.
import { accumulateAmendedBy, extractParentDocNumbers } from '#kiemsoatvanban/register/core/law'
import { loadLegalDocs } from '#kiemsoatvanban/register/documents'
import { renderAmendedByLinks } from '#kiemsoatvanban/register/links'
import { openTVPL, searchOnTVPL } from '#kiemsoatvanban/library'
import { later, publish } from '#utils/modules'

// Publishes what can be done with the register of laws. The helpers imported at the top are bound
// directly, while the list, detail, clean-up and editor actions are given to `later` as names
// beside an import of their module. A name therefore has to stay in the group whose module exports
// it.
publish({ loadLegalDocs, accumulateAmendedBy, extractParentDocNumbers, renderAmendedByLinks })
// `loginTVPL` calls `openTVPL` with no arguments, whatever its caller passes, whereas the other
// two names receive the caller's arguments unchanged.
publish({ openTVPL, searchOnTVPL, loginTVPL: () => openTVPL() })
publish(
  later(
    () => import('#kiemsoatvanban/register/list'),
    'debounceLegalSearch',
    'filterLegalDocs',
    'navigateToDoc',
    'dbNavBack',
  ),
)
publish(
  later(
    () => import('#kiemsoatvanban/register/detail'),
    'showLegalDetail',
    'closeLegalDetailModal',
    'highlightRefsInFullText',
    'showRefTooltip',
    'closeRefTooltip',
    'closeRefTooltipHandler',
    'openUrlForDoc',
  ),
)
publish(
  later(
    () => import('#kiemsoatvanban/register/clean-up'),
    'deleteLegalDoc',
    'deleteDuplicateDocs',
    'deleteIncompleteDocs',
    'seedLegalDocs',
  ),
)
publish(
  later(
    () => import('#kiemsoatvanban/register/editor'),
    'openLegalDocModal',
    'editLegalDoc',
    'addMissingVbToCsdl',
    'closeLegalDocModal',
    'saveLegalDoc',
    'addRelatedDoc',
    'removeRelatedDoc',
    'renderRelatedDocsList',
    'extractLegalFileText',
    'pasteFromClipboard',
    'openUrlAndCopy',
    'updateCharCount',
  ),
)
