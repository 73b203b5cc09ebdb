import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readPastedText } from '../../shared/markdown/pastedText.ts'
import { writeText } from '../../shared/markdown/writeText.ts'
import { blockHtml } from './blockMarkdown.ts'
import { documentHtml, replyHtml } from './documentMarkdown.ts'
import { shownText } from './testing/shownText.ts'

const promptHtml = (text: string) => blockHtml(writeText({ content: readPastedText(text) }))
const withoutSpace = (text: string) => text.replace(/\s+/g, '')

test('prompts, documents and replies show each sign that nobody meant as markup', () => {
  for (const text of [
    'Dear <Name>, your order <No> is ready.',
    'Put the subject into <title> tags, and go on.\n\n<style>warm</style> <summary>',
    'If a<b and b>c, take c. Write <b> before it, and <!-- for a note.',
    '<foo>_<bar>_<baz>.deb',
    '[Book now]({{link}})',
    'Match https://a.example/*/edit and https://b.example/*/view, https://a.example/?q=*:*&n=*a*&b.',
    '<form>Your name <input></form>',
    'Save it in \\\\server\\files\\_new or C:\\My files\\*.txt ¯\\_(ツ)_/¯',
    'Files: src/*.ts and src/*.js, "*.md" and "*.txt", text/*, */*',
    'Photos: @_anna_ and @_tom_, ^_^ and ^_^',
    'Call __init__ first.',
    '15. Dezember: Anna\n20. Dezember: Tom',
    '5. Mai\n\n5. Juni',
    '12. 6. Praha\n20. 6. Brno',
    '12. 6. Praha\n13. 6. Brno',
    'The carton measures 60*40*30 cm: Länge*Breite*Höhe, 2**3 and 4**5, x**2 + y**2',
    'Find .*foo.* or (.*?)-(.*?), [^*]*x* and =COUNTIF(A:A,"*"&B1&"*")',
    '*excl. VAT: ls "src/*.ts"',
    'Leave out **/*.ts, **/*.js and **/dist/**',
    '-*- coding: utf-8 -*-',
    'SELECT *, a.* FROM b, add(x /*first*/, y /*second*/)',
    'Schüler*innen und Lehrer*innen',
    'That f**king f***ing thing was s**t and s***. Card ***-**-1234, dial *61*5# or (.*)/(.*)',
    'Hi *|FNAME|*, *|IF:VIP|*thanks!*|END:IF|*',
    'Open 9:00~12:00 and 13:00~17:00, about ~5~.',
    'Call f[i](x) or f[i]().',
    '{{a}}*{{b}}*{{c}} cm',
    'Born on __/__/____, phone (___) ___-____, at __:__ for €__,__',
    'Elle (__) partie, il (__) resté: "__", "__". (*) easy (**) medium',
    '你（___）学生吗？他（___）老师。',
    '1. ____\n2. ___',
    '+ 19,00 € fee\n- 50,00 € credit',
    '+ 19,00 € fee',
    '+ good food\n\n- noisy',
    '- flour\n- eggs\n+ 10 % for guests',
    '[Guide]: Marie\n[Hotel]: https://hotel.example',
    'Ask [Guide].\n\n[Guide]: Marie',
    '[Anna]: Yes.\n[Size]: XL\n[Phone]: 030-123456',
    'Rent 900,00\nPower 80,00\n---\nTotal 980,00\nPaid 980,00\n===',
    '---\nmode: agent\n---',
    'Signed: ____\n---',
    'See you soon.\n---\nTom',
    'Kind regards,\nTom\n--\nTom Reed',
    '< 50 €: 4.90 €\n> 50 €: free',
    '> 25: high\n> 30: too high',
    '>= 18 years: free',
    '- <70 mg/dl: give glucose\n- >250 mg/dl: ring\n- > 38.5 °C: ring',
    '> 38.5 °C: ring the doctor',
    'Part one.\n\n---\n\nPart two.',
    'She left.\n\n#\n\nHe came.\n###\nThey stayed.\n\n# #\n\nEnd',
    'As Twain says:\n\n    Be good.\n        -- Twain',
    'Bring:\n- a pen\n- paper\nThanks, Anna',
    'Minutes\n- The Mayor -\n\n- unanimous -\n\n- - - - cut here - - - -',
    '5 Mill Road\n1. floor, left\nLeeds',
    '~~~ Happy New Year ~~~\n\nTom',
    'Find \\d+\\.\\d*, ^\\*+ or .*\\.pdf in \\textbf{R\\&D}',
    'It is \\(2\\,000\\), \\( n \\) or $\\{1\\}$.\n\n$$\nS = \\{1, 2\\}\n$$\n\\[x = \\frac{1}{2}\\]',
  ]) {
    for (const html of [promptHtml, documentHtml, replyHtml]) {
      assert.equal(withoutSpace(shownText(html(text))), withoutSpace(text), html.name)
    }
  }
})

test('a sum below a list keeps its minus', () => {
  assert.match(replyHtml('- a pen\n- paper\n\n+ 19 € fee\n- 50 € credit'), /<br>- 50 € credit/)
})

test('what is meant as markup has no signs', () => {
  for (const [text, shown] of [
    [
      '**5**. *3*. _.env_ __/etc/hosts__ **(note)** "**all**"',
      '5. 3. .env /etc/hosts (note) "all"',
    ],
    ['Acme (**"Supplier"**), [*"a.txt" files*](https://a.b)', 'Acme ("Supplier"), "a.txt" files'],
    [
      '~~gone~~ colo~~u~~r \\* \\_ H<sub>2</sub>O <u>a</u> <b class=x>b</b><a name="c" />',
      'gone colour * _ H2O a b',
    ],
    [
      'ge**lau**fen, the *n*th **Note**s, 这是**重点 A**内容',
      'gelaufen, the nth Notes, 这是重点 A内容',
    ],
    ['**§ 5**, **« Oui »**, **✓**/**✗**, **...**, _"/"_', '§ 5, « Oui », ✓/✗, ..., "/"'],
    ['**Liebe Kolleg*innen**, *kurz*', 'Liebe Kolleg*innen, kurz'],
    ['in den Wald *[…]*, wo *(...)* er', 'in den Wald […], wo (...) er'],
    ['**src/** and **.env**, **Yes**/**No**, **+** or **-**', 'src/ and .env, Yes/No, + or -'],
    ['[guide][1], [MIT](LICENSE), <a@b.example>\n\n[1]: https://a.b', 'guide, MIT, a@b.example'],
    [
      'Up to 2020[1][2], see [2] and the [report][1].\n\n[1]: https://a.b\n[2]: https://c.d',
      'Up to 2020[1][2], see [2] and the report.',
    ],
    ['See [here].\n\n[there]: https://a.b\n[here]: #c', 'See here.'],
    ['a<!-- a note -->b<script>alert()</script><iframe src="x"></iframe>', 'ab'],
    ['[//]: # (a note)\n\nText', 'Text'],
    ['A <script> tag:\n\n```\n</script>\n```\n\nGo on.', 'A <script> tag: </script> Go on.'],
    ['Use <b> here.\n\nA <b>real</b> one.', 'Use <b> here. A real one.'],
    ['<details>\n\nAll `</details>`\n\n</details>\n\n**End**', 'All </details> End'],
    ['> 50 % said yes.\n> The others said no.', '50 % said yes. The others said no.'],
    ['>1. One\n>2. Two', '1. One 2. Two'],
    ['1. Open it\n<img src="https://a.b/c.png">\n2. Click **Save**', '1. Open it 2. Click Save'],
    ['+ eggs\n+ flour', '- eggs - flour'],
    ['[Help](get-help), [API](https://a.b/?of[x]=1)', 'Help, API'],
    ['- 12. 3. 2026 AGM\n- 4. 11. Talk', '- 12. 3. 2026 AGM - 4. 11. Talk'],
    ['1. 12. 3. 2026 AGM\n2. 4. 11. Talk', '1. 12. 3. 2026 AGM 2. 4. 11. Talk'],
    ['- **unanimous** -', '- unanimous -'],
    ['- **Da Enzo** ($$)\n- **Roscioli** ($$$)', '- Da Enzo ($$) - Roscioli ($$$)'],
    ['> 64-bit numbers.', '64-bit numbers.'],
    ['Usage:\n======\n\nEdit *.env* for **^20.1.0**.', 'Usage: Edit .env for ^20.1.0.'],
    ['`^\\d{3}$` or `^\\d{4}$`, see [examples](examples)', '^\\d{3}$ or ^\\d{4}$, see examples'],
    ['It gives [301](https://a.b), as in 2020[2](https://c.d).', 'It gives 301, as in 2020[2].'],
    ['```\n$a =~ /^\\(\\d\\)\\s$/\n```', '$a =~ /^\\(\\d\\)\\s$/'],
    ['- Phone: -\n- Born: 1985', '- Phone: - - Born: 1985'],
    ['Children:\n* 1885 Ann\n* 1887 Ben', 'Children: - 1885 Ann - 1887 Ben'],
    ['- 5 € for children\n- 3 eggs', '- 5 € for children - 3 eggs'],
    ['| Tone | No. |\n|---|---|\n| kind|warm | 12 |\n| `a|b` | 1 |', 'Tone No. kind warm|12 a|b 1'],
  ]) {
    for (const html of [documentHtml, replyHtml]) {
      assert.equal(withoutSpace(shownText(html(text))), withoutSpace(shown))
    }
  }
})
