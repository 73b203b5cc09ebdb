/** Prompts as people write them. Where nothing else is said, each stays as it is. */
export const PROMPT_TEXTS: {
  text: string
  /** What a copy puts on the clipboard as plain text. */
  plain?: string
  /** What the block editor stores once anything in the text was changed. */
  stored?: string
}[] = [
  {
    text: 'You write for {{company}}. Answer **every** question, *briefly*.',
    plain: 'You write for {{company}}. Answer every question, briefly.',
  },
  {
    text: '<instructions>\nRead the message.\nAnswer in {{_language}}.\n</instructions>\n\n<example type="good">\n- Short\n- Kind\n</example>\n<message>\n{{message}}\n</message>',
  },
  { text: '[Tone]: friendly\n[Length]: 100 words\n\nAnswer the message.' },
  {
    text: 'Reply with JSON only:\n\n```json\n{\n  "name": "__init__",\n\n  "args": ["*a", "**k"]\n}\n```\n\nNothing else.',
  },
  {
    text: '{{\n  "a_b_c": "*",\n\n  "d": 1\n}}',
  },
  {
    text: 'Call `f(*args)` and `__init__`, never `eval`. C:\\path\\name and 2 * 3 = 6 stay, snake_case_name too.',
  },
  {
    text: '1. Plan\n   - What changes\n   - Who is asked:\n     {{people}}\n2. Write\n\n   Use short words.\n3. Check',
  },
  {
    text: 'Rules:\n* One\n* Two\n\n\n## Output\nA table:\n\n| Name | Why |\n| --- | --- |\n| a_b | *x* |\n\n> Quoted\n\n---\n[docs](https://example.com/a_b) ![logo](logo.png)',
  },
  {
    text: '- [x] Read it\n- [ ] Answer',
    plain: '- ☑ Read it\n- ☐ Answer',
  },
  {
    text: '请用**中文**回答。\n「重点」：*简短*\n\nأجب بالعربية 👍🏽',
    plain: '请用中文回答。\n「重点」：简短\n\nأجب بالعربية 👍🏽',
  },
  {
    text: '1. Steps\n  - indented by two\n  - and again\n2. More',
  },
  {
    text: '__Bold__ and _italic_, R&amp;D and \\*no list',
    plain: 'Bold and italic, R&D and *no list',
    stored: '**Bold** and *italic*, R&D and \\*no list',
  },
]
