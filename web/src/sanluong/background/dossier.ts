// The lot dossier, and the tabs with which other subjects join it.
import '#sanluong/dossier'
import { whenIdle } from '#utils/page/idle'

import.meta.glob('/sanluong/tabs/dossier-*.ts', { eager: true })

// Visits are written in the garden, where the network may be gone by then.
void whenIdle(20_000)
  .then(() => import('#sanluong/visits/visits-tab'))
  .catch(() => {})
