// Short messages from code that has no screen of its own.
import { modules } from './modules'

export type MessageType = 'success' | 'error' | 'warning' | 'info'

declare module './modules' {
  interface Modules {
    /** The page's own short message. */
    showToast: (message: unknown, type?: MessageType) => void
  }
}

/** Shows a short message the way this page does. */
export function notify(message: string, type: MessageType = 'info') {
  if (modules.showToast) modules.showToast(message, type)
  else console[type === 'error' ? 'error' : 'warn'](message)
}
