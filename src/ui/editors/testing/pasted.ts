// What the usual programs put on the clipboard: its HTML, the text that a person has copied there, and
// where it matters, the plain form.

const word = (paragraph: string, ...content: string[]) =>
  `<html xmlns:o="urn:schemas-microsoft-com:office:office"><head><style><!--
 /* Style Definitions */
 p.MsoNormal, li.MsoNormal, div.MsoNormal
	{margin:0cm;
	${paragraph}
	font-size:11.0pt;}
--></style></head><body lang=DE><!--StartFragment-->${content.join('\n\n')}<!--EndFragment--></body></html>`
const line = (text: string) => `<p class=MsoNormal>${text}<o:p></o:p></p>`
const entry = (font: string, sign: string, text: string, level = 1) =>
  `<p class=MsoListParagraph style='text-indent:-18.0pt;mso-list:l0 level${level} lfo1'><![if !supportLists]><span style='font-family:${font}'><span style='mso-list:Ignore'>${sign}<span style='font:7.0pt "Times New Roman"'>&nbsp;&nbsp;&nbsp; </span></span></span><![endif]>${text}<o:p></o:p></p>`
const SPACED = 'margin-bottom:8.0pt;'
const CLOSE = 'margin-bottom:.0001pt;'
const docs = (text: string) =>
  `<p dir="ltr" style="line-height:1.38;margin-top:0pt;margin-bottom:0pt;"><span style="font-weight:400;white-space:pre-wrap;">${text}</span></p>`

const LETTER = 'Hi Tom,\n\nName: Ann\nCity: Bonn\n\nKim'

export const PASTED: readonly (readonly [string, string, string, string?])[] = [
  [
    'a page keeps its headings and code',
    '<h2>Plan</h2><p>Run <code>a_b</code></p><pre><code><b>def</b> f(*a):\n  pass\n</code></pre>',
    '## Plan\n\nRun `a_b`\n\n```\ndef f(*a):\n  pass\n```',
  ],
  [
    'its addresses, quotes and other signs',
    '<p>See <a href="https://a.b/_c">the <b>docs</b></a>, <s>not</s> <a href="#x">this</a> 10<sup>3</sup> m<sup>–2</sup></p><blockquote><p>One</p><ul><li>a</li></ul></blockquote><p><img src="https://a.b/c.png" alt="a chart"></p><hr><ul><li><input type="checkbox" checked>Done</li></ul><ol start=""><li value="x">b</li></ol>',
    'See [the **docs**](https://a.b/_c), ~~not~~ this 10^3 m^–2\n\n> One\n>\n> - a\n\n![a chart](https://a.b/c.png)\n\n---\n\n- [x] Done\n\n1. b',
  ],
  [
    'lines of a message and of code beside its numbers',
    '<p>If:<br>&nbsp; so</p><p style="white-space:pre-wrap">Hi <img alt="😀" src="https://a.b/c.png">\n  Bo</p><p><span style="display:block">one</span><span style="display:block">two</span></p><table><tr><td>1</td><td style="white-space:pre">if a_b_:</td></tr><tr><td>2</td><td style="white-space:pre">  *x*</td></tr></table>',
    'If:\n  so\n\nHi 😀\n  Bo\n\none\ntwo\n\n```\nif a_b_:\n  *x*\n```',
  ],
  [
    'lines of code and of a mail',
    '<pre>npm install<br>npm test</pre><div>Hello,</div><div><br></div><div>2*3*4 &amp;amp; _x_</div><div>Bye</div>',
    '```\nnpm install\nnpm test\n```\n\nHello,\n\n2\\*3\\*4 \\&amp; \\_x\\_\nBye',
  ],
  [
    'an answer from a chat, with its formulas',
    '<p><span style="font-style:italic;font-weight:400">So</span> <span><math><mi>x</mi><mn>2</mn><annotation>x^2</annotation></math></span><span aria-hidden="true">x2</span>:</p><pre><div>python</div><div><code class="language-python">x**2\n</code></div></pre>',
    '*So* x^2:\n\n```python\nx**2\n```',
  ],
  [
    'the lists of a word processor',
    ['level1', 'level2', 'level1']
      .map(
        (level, index) =>
          `<p style="text-indent:-.25in;mso-list:l0 ${level} lfo1"><span style="mso-list:Ignore">·<span>&nbsp;&nbsp;&nbsp;&nbsp; </span></span>Rule ${index}</p>`,
      )
      .join(''),
    '- Rule 0\n  - Rule 1\n- Rule 2',
  ],
  [
    'a clause, without what a colleague has noted beside it',
    `<p>We are <a>liable</a><span class=MsoCommentReference><a href="#_msocom_1">[M1]</a>&nbsp;</span> for it.</p><div style='mso-element:comment-list'><hr><div style='mso-element:comment'><p class=MsoCommentText><span class=MsoCommentReference><a href="#_msoanchor_1">[M1]</a></span>Don’t tell them yet.</p></div></div>`,
    'We are liable for it.',
  ],
  [
    'from an editor of the same make, headings, links and spaces',
    '<h2 data-pm-slice="1 1 []">Plan</h2><p>See <a href="https://a.b/">this</a>:  one</p>',
    '## Plan\n\nSee [this](https://a.b/):  one',
    'Plan',
  ],
  [
    'a table keeps its cells apart',
    '<table><tr><th>Name</th><th>a|b</th></tr><tr><td>Bread<br>and butter</td><td>3</td></tr></table>',
    '| Name | a\\|b |\n| --- | --- |\n| Bread and butter | 3 |',
  ],
  [
    'also where some are merged or hold two paragraphs',
    '<table border="1"><tr><td colspan="3">Fees</td></tr><tr><td rowspan="2">May</td><td><p>Advice</p><p>by phone</p></td><td>90</td></tr><tr><td>Letter</td><td>60</td></tr><tr><td colspan="2">Total</td><td>150</td></tr></table>',
    '| Fees |  |  |\n| --- | --- | --- |\n| May | Advice by phone | 90 |\n|  | Letter | 60 |\n| Total |  | 150 |',
  ],
  ['plain text where nothing else is left', '<img src="data:,x">', 'a chart', 'a chart'],
  [
    'text from a code editor is taken as it is',
    '<div style="white-space: pre;"><div># <b>Be</b></div><div>  **kind**</div></div>',
    '# Be\n  **kind**',
    '# Be\n  **kind**',
  ],
  [
    'a mail program with a paragraph for each line',
    word(
      CLOSE,
      line('Hi Tom,'),
      line('&nbsp;'),
      line('Name: Ann'),
      line('City: Bonn'),
      line('&nbsp;'),
      line('Kim'),
    ),
    LETTER,
  ],
  [
    'a web mail that begins with bare text',
    'Hi Tom,<div><br></div><div>Name: Ann<br>City: Bonn</div><div><br></div><div>Kim</div>',
    LETTER,
  ],
  [
    'a web mail with hard spaces for blank lines',
    '<div><div>Hi Tom,</div>\n\n<div>&nbsp;</div>\n\n<div>Name: Ann</div>\n<div>City: Bonn</div>\n<div>&nbsp;</div>\n<div>Kim</div></div>',
    LETTER,
  ],
  [
    'a mail with line breaks alone',
    'Hi Tom,<br><br>Name: Ann<br>City: Bonn<br><br><div class="moz-signature">Kim</div>',
    LETTER,
  ],
  [
    'an online word processor',
    `<meta charset="utf-8"><b style="font-weight:normal;" id="docs-internal-guid-1">${docs('Hi Tom,')}<br>${docs('Name: Ann')}${docs('City: Bonn')}<br>${docs('Kim')}</b><br class="Apple-interchange-newline">`,
    LETTER,
  ],
  [
    'a note app',
    `<html><head><style type="text/css">
p.p1 {margin: 0.0px 0.0px 0.0px 0.0px; font: 13.0px 'Helvetica Neue'}
p.p2 {margin: 0.0px 0.0px 0.0px 0.0px; min-height: 15.0px}
</style></head><body><p class="p1">Hi Tom,</p><p class="p2"><br></p><p class="p1">Name: Ann</p><p class="p1">City: Bonn</p><p class="p2"><br></p><p class="p1">Kim</p></body></html>`,
    LETTER,
  ],
  [
    'a free word processor, in which a paragraph has space below it',
    '<head><style>p { margin-bottom: 0.25cm }</style></head><p style="margin-bottom: 0cm">Name: Ann</p>\n<p style="margin-bottom: 0cm">City:\nBonn</p>\n<p>One</p>\n<p style="margin-bottom: 0.25cm">Two</p><p style="margin-bottom: 0.25cm">Three</p>',
    'Name: Ann\nCity: Bonn\n\nOne\n\nTwo\n\nThree',
  ],
  [
    'a word processor’s paragraphs and indented lines',
    word(SPACED, line('One<br>&nbsp;&nbsp;&nbsp; two'), line('&nbsp;'), line('Three')),
    'One\n    two\n\nThree',
  ],
  [
    'its lists, also where a warning stands between the steps',
    word(
      SPACED,
      entry('Symbol', '·', 'Rule'),
      entry('Symbol', '·', 'Part', 2),
      entry('Symbol', '·', 'Rule'),
      line('Steps'),
      entry('Arial', '1.', 'Shake'),
      line('Warning'),
      entry('Arial', '2.', 'Give'),
      entry('Arial', '3.', 'Sign'),
    ),
    '- Rule\n  - Part\n- Rule\n\nSteps\n\n1. Shake\n\nWarning\n\n2. Give\n3. Sign',
  ],
  [
    'its arrows, smiles and boxes to tick',
    word(
      SPACED,
      entry('Wingdings', 'q', 'Gloves'),
      line("5 <span style='font-family:Wingdings'>à</span> 10 mg"),
      line("Thanks <span style='font-family:Wingdings'>J</span>"),
    ),
    '- [ ] Gloves\n\n5 → 10 mg\n\nThanks ☺',
  ],
  [
    'its table, with lists in the cells',
    word(
      SPACED,
      `<table class=MsoTableGrid border=1><tr><td>${line('No.')}</td><td>${line('Drugs')}</td><td>${line('Dose')}</td></tr><tr><td>${entry('Arial', '1.', '')}</td><td>${entry('Symbol', '·', 'Metformin')}${entry('Symbol', '·', 'Aspirin')}</td><td>${line('1 g')}${line('2 g')}</td></tr></table>`,
    ),
    '| No. | Drugs | Dose |\n| --- | --- | --- |\n| 1\\. | · Metformin · Aspirin | 1 g 2 g |',
  ],
  [
    'an online list to tick off',
    '<ul><li role="checkbox" aria-checked="true"><img src="data:image/png;base64,AAAA" alt="checked"><p style="display:inline-block">Gloves</p></li></ul>',
    '- [x] Gloves',
  ],
  [
    'a signature, with its logo and addresses',
    '<div>Kim</div><div><a href="http://www.lake.example/">www.lake.example</a>, <a href="https://lake.example/">https://lake.example</a></div><div><img src="cid:image001.png" alt="Ein Bild, das Text enthält."></div>',
    'Kim\nwww.lake.example, https://lake.example',
  ],
  [
    'a page with formulas and the numbers of footnotes',
    '<p><math><mi>x</mi><mo>=</mo><mfrac><msup><mi>b</mi><mn>2</mn></msup><msqrt><mn>2</mn><mi>a</mi></msqrt></mfrac></math></p><p>8<sup>1)</sup> ml</p>',
    'x=\\frac{b^2}{\\sqrt{2a}}\n\n8^1) ml',
  ],
]
