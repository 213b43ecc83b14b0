// Page-wide names: laws that have expired or were replaced.
import { later, publish } from '#utils/modules'

// Publishes the actions on a law's status, its replacements and the search for updates. All of
// them go through `later`, each group tied to one import, so moving a function between these
// modules means moving its name as well.
publish(
  later(
    () => import('#kiemsoatvanban/updates/actions'),
    'markAsExpired',
    'updateDocStatus',
    'markUpcomingExpiry',
    'restoreDocStatus',
    'restoreDocStatusAndRefreshBanner',
    'clearExpiredDate',
    'clearDocField',
    'saveReplacementInfo',
    'saveAndAddReplacement',
    'saveAllReplacements',
    'noteAmendment',
  ),
)
publish(later(() => import('#kiemsoatvanban/updates/quick-add'), 'quickAddDoc', 'quickCreateDoc'))
publish(
  later(
    () => import('#kiemsoatvanban/updates/checks'),
    'checkLegalUpdates',
    'findReplacementDocs',
    'filterUpdateResults',
  ),
)
publish(later(() => import('#kiemsoatvanban/updates/apply'), 'applyAllUpdates'))
