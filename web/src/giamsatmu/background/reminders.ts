import { bbBatThongBao, bbNhacKyTheoDoi, offerPush } from '#giamsatmu/minutes/reminders'

bbNhacKyTheoDoi()
if ('Notification' in globalThis && Notification.permission === 'granted') void bbBatThongBao(false)
else void offerPush()
