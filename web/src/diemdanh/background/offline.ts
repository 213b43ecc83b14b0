/*
 * Brings in the offline queue and starts the offline worker without waiting for it.
 */
import '#diemdanh/offline/queue'
import { startOfflineWorker } from '#diemdanh/offline/status'

void startOfflineWorker()
