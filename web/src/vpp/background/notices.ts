// The bell, push messages, and the notices that other parts of the page send.
import { redraw } from '#components/screens'
import { whenIdle } from '#utils/page/idle'
import { bell, loadNotifications } from '#vpp/notices/bell'
import { initializeFCMForVPP } from '#vpp/notices/push'
import '#vpp/notices/queue'
import { slots } from '#vpp/page'

slots.topBar.push(bell)
redraw()
void loadNotifications()
void whenIdle(5000).then(initializeFCMForVPP)
