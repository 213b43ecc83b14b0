// Push messages: to which browsers a person's messages go, and what pages get.
import type { StoredDate } from './values'

/** `user_fcm_tokens/{uid}`: the browser that registered last. Every page merges, so fields of another page may remain. */
export const LAST_TOKEN = 'user_fcm_tokens'
export interface LastToken {
  token?: string
  userId?: string
  userName?: string
  userEmail?: string
  /** The page that registered: `sanluong`, `giamsatmu`, `vpp`. */
  app?: string
  platform?: string
  device?: string
  updatedAt?: StoredDate
}

/** `fcm_tokens/{uid}`: all of a person's browsers; single tokens are added and removed, never the list written. */
export const ALL_TOKENS = 'fcm_tokens'
export interface AllTokens {
  tokens?: string[]
  platform?: 'android' | 'ios' | 'windows' | 'macos' | 'web'
  userAgent?: string
  updatedAt?: StoredDate
}

export interface PushMessage {
  notification?: { title?: string; body?: string; icon?: string }
  /** Pages decide by its `type` what to do. */
  data?: Record<string, string>
}

/** `pushInbox/{uid}`: the latest messages of a person, for pages of the embedded back end, which has no push service. */
export const PUSH_INBOX = 'pushInbox'
export interface PushInbox {
  messages: (PushMessage & { id: string; at: number })[]
}

/** Under which the device keeps its own token: whoever signs out, on whichever page, takes it from the account. */
export const PUSH_TOKEN = 'pushToken'

/** Under which the device keeps the messages of the attendance page's bell. */
export const BELL_KEY = 'app_notifications'
