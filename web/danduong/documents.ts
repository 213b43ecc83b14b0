// The documents, behind the read-only guard. What the page starts with imports this file only when it reads something:
// most people open the page signed out, or without a network.
import '#utils/account/read-only-guard'

export * from '#utils/db'
