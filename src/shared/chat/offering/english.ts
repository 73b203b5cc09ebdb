/** Tells English requests from others: only English ones have the words that tools are chosen by. */

const ENGLISH = wordSet(`
  the this that these those it its my your our their his her him them they you we she i'm i'd
  i've what what's which who whose how when where where's why and but if because with without for
  from about into than then there here only just are were been being can can't could would should
  have had does doesn't did don't isn't not any some more most less each every other same
  please thanks thank thx ok okay yes nope sure sorry good great nice bye morning best regards
  perfect cool wow awesome right wrong exactly continue again stop of to
  add answer archive ask brainstorm build change check choose clean combine compare convert copy
  count create define delete describe design draft duplicate edit evaluate explain extend fill find
  fix generate get give go help improve keep let's list look make move name named called open play
  organise organize outline polish proofread put read remove rename replace rephrase restore review
  rewrite save say search send set shorten show simplify solve sort suggest summarise summarize take
  tell test think tidy translate try turn undo update use want write
  text word words sentence paragraph letter story poem joke question idea grammar english tone
  short shorter long longer better simple simpler friendly formal first last next old new`)

/** Small words of other languages, which often stand beside one that English has as well. */
const OTHER = wordSet(`
  der die das den dem ein eine einen einem einer mein meine meinen meinem meiner ich du wir und oder
  mit von zu zum zur im ist sind nicht kannst bitte wie alle auf nach neue neuen namens diesem
  el la los las un una mi mis tu tus y de del para por con sin que es en al nuevo nueva favor
  le les une des mon ma mes et ou pour avec sans sur dans est je moi ce cette nouveau nouvelle
  il lo gli uno mio mia miei mie di della dei nuovo nuova um uma meu minha meus minhas os em sem
  het een mijn met voor van naar niet ik je nieuwe en ett min mitt mina mine och og med til till om
  det som ny nyt nytt er moje dla jest nowy bir ve ile bu saya yang dan untuk dengan baru`)

/** Written by people of many languages, before they go on in their own. */
const GREETING = /^\s*(?:hello|hey|hi)\b/i

/** Made with the first text, since it takes as long as all else here together. */
let words: Intl.Segmenter | undefined

/** A text without any word passes for English; one of unknown words only doesn't. */
export function isEnglish(text: string): boolean {
  // A request often brings a text in another language along: in quotes, or behind itself.
  const asked = text.replace(GREETING, '').replace(/["“„«「][^"“”»」]*["“”»」]/g, ' ')
  const parts = asked.split(/[:\n]/).map(countWords)
  const request = parts.find(({ english, other }) => english + other > 0)
  const { english, other, all } = request ?? countWords(asked)
  return all === 0 || english > other
}

function countWords(text: string): { english: number; other: number; all: number } {
  const found = { english: 0, other: 0, all: 0 }
  words ??= new Intl.Segmenter(undefined, { granularity: 'word' })
  for (const { segment, isWordLike } of words.segment(text.slice(0, 2000))) {
    if (!isWordLike || !/\p{L}/u.test(segment)) continue
    const word = segment.toLowerCase().replace('’', "'")
    found.all += 1
    if (ENGLISH.has(word)) found.english += 1
    else if (OTHER.has(word) || /[^\0-\x7f]/.test(word)) found.other += 1
  }
  return found
}

function wordSet(list: string): ReadonlySet<string> {
  return new Set(list.trim().split(/\s+/))
}
