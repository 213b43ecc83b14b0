// A new garden map replaces the one that every page reads: the one before stays at hand, whoever replaced it.
import { APP_SETTINGS, GARDEN_MAP, GARDEN_MAP_BEFORE } from '#records/garden-map'
import { onWrite } from './index'

onWrite(APP_SETTINGS, ({ backend, id, before, after }) => {
  if (id === GARDEN_MAP && before?.data && before.data !== after?.data)
    backend.documents.set(`${APP_SETTINGS}/${GARDEN_MAP_BEFORE}`, before)
})
