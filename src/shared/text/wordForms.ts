/** Every form in which a word of the dictionary is right: also as a name, in capitals, and with a typed apostrophe. */
export function wordForms(word: string): string[] {
  const straight = word.replaceAll('’', "'")
  const asName = straight.replace(/^./u, (first) => first.toUpperCase())
  return [straight, asName, straight.toUpperCase()].flatMap((form) => [
    form,
    form.replaceAll("'", '’'),
  ])
}
