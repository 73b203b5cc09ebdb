const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/

/**
 * A name as a part of a question or sentence. One in Hebrew or Arabic is set apart by two unseen
 * signs, or its own "?" would stand on the side where the sentence goes on.
 */
export function nameInText(name: string): string {
  return RIGHT_TO_LEFT.test(name) ? `\u2068${name}\u2069` : name
}
