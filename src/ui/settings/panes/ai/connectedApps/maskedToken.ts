const SHOWN_END = 8

/** Its end is enough to tell one from another. */
export function maskedToken(token: string): string {
  return token.length > SHOWN_END ? '•'.repeat(12) + token.slice(-SHOWN_END) : token
}
