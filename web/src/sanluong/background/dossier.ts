// The lot dossier, and the tabs with which other subjects join it.
import '#sanluong/dossier'

import.meta.glob('/sanluong/tabs/dossier-*.ts', { eager: true })
