// Inside the Android application this page, too, looks for its updates and tells which build the device runs.
import { startAppUpdater } from '#components/page/app-updater'

startAppUpdater()
