// What the usual programs put on the clipboard: its HTML, the text that a person has copied there, and
// where it matters, the plain form. "↵" ends a line that another one of its paragraph stands below.

const word = (below: string, ...content: string[]) =>
  `<html xmlns:o="urn:schemas-microsoft-com:office:office"><head><!--[if gte mso 9]><xml></xml><![endif]--><style><!--
 /* Style Definitions */
 p.MsoNormal, li.MsoNormal, div.MsoNormal
	{margin-top:0cm;
	margin-bottom:${below};
	font-size:11.0pt;}
 p.MsoNoSpacing
	{margin:0cm;}
 @page WordSection1
	{size:612.0pt 792.0pt;}
--></style></head><body lang=DE><!--StartFragment-->${content.join('\n\n')}<!--EndFragment--></body></html>`
const line = (text: string, style = 'Normal') =>
  `<p class=Mso${style}><span lang=EN-US>${text}<o:p></o:p></span></p>`
const entry = (font: string, sign: string, text: string, level = 1) =>
  `<p class=MsoListParagraph style='text-indent:-18.0pt;mso-list:l0 level${level} lfo1'><![if !supportLists]><span style='font-family:${font}'><span style='mso-list:Ignore'>${sign}<span style='font:7.0pt "Times New Roman"'>&nbsp;&nbsp;&nbsp; </span></span></span><![endif]>${text}<o:p></o:p></p>`
const SPACED = '8.0pt'
const CLOSE = '.0001pt'

const docs = (text: string, below = 0) =>
  `<p dir="ltr" style="line-height:1.38;margin-top:0pt;margin-bottom:${below}pt;"><span style="font-weight:400;white-space:pre-wrap;">${text}</span></p>`
const TAB = '<span class="Apple-tab-span" style="white-space:pre;">\t</span>'
const docsEntry = (text: string, sign: string) =>
  `<li dir="ltr" style="list-style-type:${sign};white-space:pre;" aria-level="1">${docs(text)}</li>`

const online = (text: string, below: string) =>
  `<div class="OutlineElement Ltr"><p class="Paragraph" style="margin: 0px 0px ${below};"><span class="TextRun">${text}</span><span class="EOP">&nbsp;</span></p></div>`
const onlineEntry = (tag: string, number: number, level: number, text: string) =>
  `<div class="ListContainerWrapper"><${tag} role="list" start="${number}"><li data-aria-level="${level}" role="listitem"><p class="Paragraph" style="margin: 0px;">${text}<span class="EOP">&nbsp;</span></p></li></${tag}></div>`

const PAGE = 'orphans: 2; widows: 2; -webkit-text-stroke-width: 0px;'

const LETTER = 'Hi Tom,\n\nName: Ann↵City: Bonn↵+49 30 1\n\nKim'
const PLAIN_LETTER = 'Hi Tom,\n\nName: Ann\nCity: Bonn\n+49 30 1\n\nKim'

export const PASTED: readonly (readonly [string, string, string, string?])[] = [
  [
    'a mail program with a paragraph for each line',
    word(
      CLOSE,
      line('Hi Tom,'),
      line('<o:p>&nbsp;</o:p>'),
      line('Name: Ann'),
      line('City: Bonn'),
      line('+49 30 1'),
      line('<o:p>&nbsp;</o:p>'),
      line('Kim'),
    ),
    LETTER,
    'Hi Tom,\r\n \r\nName: Ann\r\nCity: Bonn\r\n+49 30 1\r\n \r\nKim\r\n',
  ],
  [
    'a web mail that begins with bare text',
    'Hi Tom,<div><br></div><div>Name: Ann<br>City: Bonn<br>+49 30 1</div><div><br>Kim</div>',
    LETTER,
    PLAIN_LETTER,
  ],
  [
    'a web mail with hard spaces for blank lines',
    '<div><div>Hi Tom,</div>\n\n<div>&nbsp;</div>\n\n<div>Name: Ann</div>\n<div>City: Bonn</div>\n<div>+49 30 1</div>\n<div>&nbsp;</div>\n<div>Kim</div></div>',
    LETTER,
  ],
  [
    'a mail with line breaks alone, and a signature in plain text',
    'Hi Tom,<br><br>Name: Ann<br>City: Bonn<br>+49 30 1<br><br><pre class="moz-signature" cols="72">Kim</pre>',
    LETTER,
    PLAIN_LETTER,
  ],
  [
    'an online word processor',
    `<meta charset="utf-8"><b style="font-weight:normal;" id="docs-internal-guid-1">${docs('Hi Tom,')}<br>${docs('Name: Ann')}${docs('City: Bonn')}${docs('+49 30 1')}<br>${docs('Kim')}</b><br class="Apple-interchange-newline">`,
    LETTER,
    PLAIN_LETTER,
  ],
  [
    'a note app',
    `<html><head><style type="text/css">
p.p1 {margin: 0.0px 0.0px 0.0px 0.0px; font: 13.0px 'Helvetica Neue'}
p.p2 {margin: 0.0px 0.0px 0.0px 0.0px; min-height: 15.0px}
</style></head><body><p class="p1">Hi Tom,</p><p class="p2"><br></p><p class="p1">Name: Ann</p><p class="p1">City: Bonn</p><p class="p1">+49 30 1</p><p class="p2"><br></p><p class="p1">Kim</p></body></html>`,
    LETTER,
  ],
  [
    'a team’s chat',
    '<span>Hi Tom,</span><span aria-label="&nbsp;" style="display: block;"></span><span>Name: Ann</span><br aria-hidden="true"><span>City: Bonn</span><br aria-hidden="true"><span>+49 30 1</span><span aria-label="&nbsp;" style="display: block;"></span><span>Kim</span>',
    LETTER,
  ],
  [
    'a phone’s messages',
    `<span style="white-space: pre-wrap;"><span>${PLAIN_LETTER}</span></span><span aria-hidden="true">12:04</span>`,
    LETTER,
  ],
  [
    'a word processor’s plain paragraphs, which its plain form has as lines',
    word(SPACED, line('It costs 34 €.'), line('It is fine.')),
    'It costs 34 €.\n\nIt is fine.',
    'It costs 34 €.\r\nIt is fine.\r\n',
  ],
  [
    'its letters, whose last line of an address has room below it',
    word(
      SPACED,
      line('Yes.&nbsp; I am', 'NoSpacing'),
      line('Ann', 'NoSpacing'),
      line('Bonn'),
      line('<b>Hi</b><br>&nbsp; Tom'),
    ),
    'Yes.  I am↵Ann↵Bonn\n\n**Hi**↵  Tom',
  ],
  [
    'a free word processor',
    '<head><style>p { margin-bottom: 0.25cm }</style></head><p style="margin-bottom: 0cm">Name: Ann</p>\n<p>City:\nBonn</p>\n<p>One</p>\n<ol>\n<li><p>a</p></li>\n</ol>\n<ol>\n<li><p>b</p></li></ol>',
    'Name: Ann↵City: Bonn\n\nOne\n\n1\\. a↵1\\. b',
  ],
  [
    'an online office, with a list for each entry',
    [
      online('One', '10.6667px'),
      online('Ann', '0px'),
      online('Bonn', '0px'),
      onlineEntry('ol', 1, 1, 'a'),
      onlineEntry('ul', 1, 2, 'b'),
      onlineEntry('ol', 2, 1, 'c'),
    ].join(''),
    'One\n\nAnn↵Bonn\n\n1. a\n   - b\n2. c',
  ],
  [
    'lists of a word processor, also where a warning stands between the steps',
    word(
      SPACED,
      entry('Symbol', '·', 'Rule'),
      entry('"Courier New"', 'o', 'Part', 2),
      entry('Symbol', '·', 'Rule').replaceAll('&nbsp;', ' '),
      line('Steps'),
      entry('Arial', '1.', 'Shake'),
      line('Warning'),
      entry('Arial', '2.', 'Give'),
      entry('Arial', '3.', 'Sign'),
    ),
    '- Rule\n  - Part\n- Rule\n\nSteps\n\n1. Shake\n\nWarning\n\n2. Give\n3. Sign',
  ],
  [
    'clauses, each with its number',
    word(
      SPACED,
      entry('Arial', '1.', 'Fees'),
      entry('Arial', '1.1', 'Net', 2),
      entry('Arial', 'a)', 'Card', 2),
      entry('Arial', '2.', 'End'),
      line('Left:'),
      entry('Arial', '2.', 'Two'),
      entry('Arial', '5.', 'Five'),
    ),
    '1. Fees↵   1.1 Net↵   a) Card\n2. End\n\nLeft:\n\n2\\. Two↵5\\. Five',
  ],
  [
    'lists with letters and boxes of other programs',
    `<ol>${docsEntry('One', 'decimal')}<ol>${docsEntry('Two', 'lower-alpha')}</ol></ol><p>So</p><ul><li role="checkbox" aria-checked="true"><img src="data:image/png;base64,AAAA" alt="checked"><p style="display:inline-block">Gloves</p></li><li style="--en-checked:false;"><div>Ink</div></li></ul>`,
    '1. One↵   a. Two\n\nSo\n\n- [x] Gloves\n- [ ] Ink',
  ],
  [
    'arrows, smiles, boxes to tick and lines to write on',
    word(
      SPACED,
      entry('Wingdings', 'q', 'Gloves'),
      line("5 <span style='font-family:Wingdings'>à</span> 10 mg"),
      line("Thanks <span style='font-family:Wingdings'>J</span>"),
      line("Name: <u><span style='mso-tab-count:2'>&nbsp;&nbsp;&nbsp;&nbsp; </span></u>"),
    ),
    '- [ ] Gloves\n\n5 → 10 mg\n\nThanks ☺\n\nName: ____',
  ],
  [
    'equations, which stand in comments',
    word(
      SPACED,
      line(
        'So <!--[if gte msEquation 12]><m:oMath><i><m:r>x=</m:r></i><m:f><m:fPr><m:ctrlPr></m:ctrlPr></m:fPr><m:num><m:sSup><m:e><m:r>b</m:r></m:e><m:sup><m:r>2</m:r></m:sup></m:sSup></m:num><m:den><m:rad><m:radPr><m:degHide m:val="on"/></m:radPr><m:deg></m:deg><m:e><m:r>2a</m:r></m:e></m:rad></m:den></m:f></m:oMath><![endif]--><![if !msEquation]><img src="file:///C:/x.png"><![endif]>.',
      ),
      line(
        '<!--[if gte msEquation 12]><m:acc><m:accPr><m:chr m:val="\u0305"/></m:accPr><m:e><m:r>x</m:r></m:e></m:acc><m:acc><m:accPr><m:ctrlPr></m:ctrlPr></m:accPr><m:e><m:r>y</m:r></m:e></m:acc><![endif]-->',
      ),
    ),
    'So x=\\frac{b^2}{\\sqrt{2a}}.\n\n\\bar{x}\\hat{y}',
  ],
  [
    'a table with lists in the cells, and merged ones',
    word(
      SPACED,
      `<table class=MsoTableGrid border=1><tr><td>${line('No.')}</td><td>${line('Drugs')}</td><td>${line('Dose')}</td></tr><tr><td rowspan=2>${entry('Arial', '1.', '')}</td><td>${entry('Symbol', '·', 'Metformin')}${entry('Symbol', '·', 'Aspirin')}</td><td>${line('1 g')}${line('2 g')}</td></tr><tr><td colspan=2>${line('a|b')}</td></tr></table>`,
    ),
    '| No. | Drugs | Dose |\n| --- | --- | --- |\n| 1. | • Metformin<br>• Aspirin | 1 g<br>2 g |\n|  | a\\|b |  |',
  ],
  [
    'a table with boxes to tick in its cells',
    '<table border=1><tr><td>Bring</td><td><ul><li><input type=checkbox> Hat</li><li><input type=checkbox checked> Towel</li><li>Water</li></ul></td><td><ol><li><input type=checkbox> Sign</li></ol></td></tr></table>',
    '| Bring | ☐ Hat<br>☑ Towel<br>• Water | 1. ☐ Sign |\n| --- | --- | --- |',
  ],
  [
    'a clause, without what a colleague has noted beside it',
    `<p>We are <a>liable</a><span class=MsoCommentReference><a href="#_msocom_1">[M1]</a>&nbsp;</span> for it.</p><div style='mso-element:comment-list'><hr><div style='mso-element:comment'><p class=MsoCommentText><span class=MsoCommentReference><a href="#_msoanchor_1">[M1]</a></span>Don’t tell them yet.</p></div></div>`,
    'We are liable for it.',
  ],
  [
    'a signature, with its logo and addresses',
    '<div>Kim</div><table><tr><td><img src="cid:image001.png" alt="Ein Bild, das Text enthält."></td><td><p>Lake Ltd</p></td></tr></table><div><a href="http://www.lake.example/">www.lake.example</a>, <a href="https://lake.example/">https://lake.example</a></div>',
    'Kim↵Lake Ltd↵www.lake.example, https://lake.example',
  ],
  [
    'a newsletter, laid out with tables',
    '<table><tr><td><h1>Sale</h1></td></tr><tr><td>&nbsp;</td></tr><tr><td><table><tr><td>Pen</td><td>3 €</td></tr></table></td></tr><tr><td><a href="https://a.b/c">Buy</a></td></tr></table>',
    '# Sale\n\n| Pen | 3 € |\n| --- | --- |\n\n[Buy](https://a.b/c)',
  ],
  [
    'an answer from a chat, whose page keeps its paragraphs apart',
    `<p style="margin: 0px; ${PAGE}"><span style="font-style:italic;font-weight:400">So</span> <span><math><mi>x</mi><mn>2</mn><annotation>x^2</annotation></math></span><span aria-hidden="true">x2</span>:</p><p style="margin: 0px; ${PAGE}">Run</p><pre><div>python</div><div><code class="language-python">x**2\n</code></div></pre>`,
    '*So* x^2:\n\nRun\n\n```python\nx**2\n```',
  ],
  [
    'a page with formulas and the numbers of footnotes',
    '<p><math><mi>x</mi><mo>=</mo><mfrac><msup><mi>b</mi><mn>2</mn></msup><msqrt><mn>2</mn><mi>a</mi></msqrt></mfrac></math></p><p>8<sup>1)</sup> ml<sup><a href="https://a.b/c#note-1">[1]</a></sup></p><p><a href="#anc2">2</a>1650 in Bonn</p><p><a href="#2">2</a>. End</p>',
    'x=\\frac{b^2}{\\sqrt{2a}}\n\n8^1) ml[1]\n\n2 1650 in Bonn\n\n2\\. End',
  ],
  [
    'a learning platform, which draws its formulas',
    '<p>Be <span class="MathJax" data-mathml="&lt;math&gt;&lt;mover&gt;&lt;mi&gt;x&lt;/mi&gt;&lt;mo&gt;¯&lt;/mo&gt;&lt;/mover&gt;&lt;/math&gt;"><nobr aria-hidden="true">x¯</nobr></span> one</p>',
    'Be \\bar{x} one',
  ],
  [
    'its headings, addresses, quotes, pictures and other signs',
    '<h2>Plan</h2><p>See <a href="https://a.b/_c">the <b>docs</b></a>, <s>not</s> <a href="#x">this</a> 10<sup>3</sup> m<sup>–2</sup> x<sup>n+1</sup> <img alt="😀" src="https://a.b/c.png"></p><blockquote><p>One<br>two</p><ul><li>a</li></ul></blockquote><p><img src="https://a.b/c.png" alt="a chart"></p><hr><ol start=""><li value="x">b</li></ol>',
    '## Plan\n\nSee [the **docs**](https://a.b/_c), ~~not~~ this 10^3 m^–2 x^{n+1} 😀\n\n> One↵> two\n>\n> - a\n\n![a chart](https://a.b/c.png)\n\n---\n\n1. b',
  ],
  [
    'its code, also beside its numbers',
    '<p>Run <code>a_b</code></p><pre>npm install<br>npm test</pre><table><tr><td>1</td><td style="white-space:pre">if a_b_:</td></tr><tr><td>2</td><td style="white-space:pre">  *x*</td></tr></table><div>2*3*4 &amp;amp; _x_</div>',
    'Run `a_b`\n\n```\nnpm install\nnpm test\n```\n\n```\nif a_b_:\n  *x*\n```\n\n2\\*3\\*4 \\&amp; \\_x\\_',
  ],
  [
    'a wiki whose code has each word by itself',
    '<p>Run</p><table><tr><td><div>1</div><div>2</div><div>3</div></td><td><div><div style="white-space:pre"><code>SELECT</code> <code>count</code><code>(*)</code></div><div style="white-space:pre">&nbsp;</div><div style="white-space:pre"><code>&nbsp;&nbsp;</code><code>FROM a_b_</code></div></div></td></tr></table><p>Done</p>',
    'Run\n\n```\nSELECT count(*)\n\n  FROM a_b_\n```\n\nDone',
  ],
  [
    'a mail whose columns are set by tabs',
    '<div>Ann<span class="Apple-tab-span" style="white-space:pre">\t</span>Bonn</div>',
    'Ann\tBonn',
  ],
  [
    'an editor of the same make, with headings, links and spaces',
    '<h2 data-pm-slice="1 1 []">Plan</h2><p>See <a href="https://a.b/">this</a>:  one</p>',
    '## Plan\n\nSee [this](https://a.b/):  one',
    'Plan',
  ],
  [
    'a story with a tab before each paragraph',
    [
      docs('It was late.', 8),
      docs(`${TAB}Mia saw him. <span style="font-style:italic">He knows,</span> she thought.`, 8),
      docs(`${TAB}“Come,” he said.`, 8),
      docs(`${TAB}${TAB}${TAB}***`, 8),
    ].join(''),
    'It was late.\n\nMia saw him. *He knows,* she thought.\n\n“Come,” he said.\n\n***',
  ],
  [
    'the same from a word processor',
    word(
      CLOSE,
      line('It was late.'),
      line(
        "<span style='mso-tab-count:1'>&nbsp;&nbsp;&nbsp;&nbsp;&nbsp; </span><i>He knows,</i> she thought.",
      ),
    ),
    'It was late.↵*He knows,* she thought.',
  ],
  [
    'an outline with a tab for each level',
    docs('Write a mail:') +
      docs(`${TAB}Thank them.`) +
      docs(`${TAB}${TAB}Name the guest.`) +
      docs(`${TAB}${TAB}Be short.`),
    'Write a mail:↵\tThank them.↵\t\tName the guest.↵\t\tBe short.',
  ],
  [
    'a song, whose chords stand above their words',
    docs('Sing along,') + docs('          <b>C</b>') + docs('all day long.') + docs('     (Hey!)'),
    'Sing along,↵          C↵all day long.↵     (Hey!)',
  ],
  [
    'code in a word processor',
    docs('if a:') + docs('    b = "Yes."') + docs('    c = <b>a</b>') + docs('d = 1'),
    'if a:↵    b = "Yes."↵    c = a↵d = 1',
  ],
  [
    'a post with its tags, and who has sent a mail',
    '<p><img alt="1️⃣" src="https://a.b/1.svg"> <a href="https://a.b/tags/news/">#news</a> by <a href="https://a.b/kim_l">@kim_l</a>, <a href="https://a.b/1">@Kim Lake</a>, see <a href="https://a.b/12">#12</a></p><p>From: <a href="mailto:kim@a.b">&lt;kim@a.b&gt;</a>, <a href="mailto:tom@a.b">Tom &lt;tom@a.b&gt;</a>, <a href="mailto:ann@a.b">Ann</a></p>',
    '1️⃣ #news by @kim_l, @Kim Lake, see [#12](https://a.b/12)\n\nFrom: <kim@a.b>, Tom <tom@a.b>, [Ann](mailto:ann@a.b)',
  ],
  [
    'a recipe, a menu and a report, with their raised signs',
    '<p>1<sup>1</sup>⁄<sub>2</sub> l, 2<sup>3</sup>/<sub>4</sub> l, 10<sup>3</sup>/µl, 10<sup>9</sup>/<span>L</span>, m<sup>3</sup>/<b>s</b></p><p>Ragù<sup>A,C,G</sup> tiramisù<sup>1,3</sup> soup<sup>a, c</sup> 1<sup>st</sup> M<sup>me</sup> 2<sup>e</sup></p><p>1,<sup>99</sup> €, $1.<sup>99</sup>, € 184.<sup>3</sup> »80 %«<sup>4</sup> 80 %<sup>12</sup> end.<a href="https://a.b/#n5"><sup>5</sup></a></p>',
    '1 1⁄2 l, 2 3/4 l, 10^3/µl, 10^9/L, m^3/**s**\n\nRagù^A,C,G tiramisù^1,3 soup^a, c 1st Mme 2e\n\n1,99 €, $1.99, € 184.^3 »80 %«^4 80 %^12 end.^5',
  ],
  [
    'a paper, with its powers and ions',
    '<p>Kim<sup>1,2,†</sup>: 10<sup>-4.76</sup> e<sup>−kt</sup> 2<sup>k/2</sup> 10<sup>−pH</sup> e<sup>2x</sup> Ca<sup>2+</sup> H<sub>3</sub>O<sup>+</sup> 2<sup>3<sup>2</sup></sup> he<sup>1–3</sup> so<sup><a href="#5"><sup>5</sup></a></sup> A<sup>TM</sup> 25<sup>°</sup>C soup<sup>a1, g</sup></p>',
    'Kim^{1,2,†}: 10^-4.76 e^{−kt} 2^{k/2} 10^{−pH} e^{2x} Ca^{2+} H3O+ 2^{3^2} he^1–3 so^5 ATM 25°C soup^a1, g',
  ],
  [
    'a French offer, whose hard spaces keep its figures and quotes on one line',
    '<p>«&nbsp;Maji&nbsp;»&nbsp;: 184&nbsp;500&nbsp;€, so&nbsp;it is.&nbsp; Yes&nbsp;&nbsp;!</p>',
    '«\u00a0Maji\u00a0»\u00a0: 184\u00a0500\u00a0€, so it is.  Yes  !',
  ],
  [
    'an Arabic letter, whose phone number keeps its order',
    '<p dir=RTL>مكتب: <b><span dir=LTR>0431 / 55</span></b> (<span dir=LTR>Kiel</span>, <span dir=LTR>5</span>)</p><p dir=RTL><span dir=LTR>9 – 12</span> مكتب</p><p dir=RTL>مكتب<br><span dir=LTR>9 – 12</span></p>',
    'مكتب: **\u200e0431 / 55** (Kiel, 5)\n\n\u200f\u200e9 – 12 مكتب\n\nمكتب↵9 – 12',
  ],
  [
    'a contract with its changes',
    '<p><del>55 %</del><ins>62 %</ins> now<del>, and</del> colo<del>u</del>r</p>',
    '~~55 %~~ 62 % now ~~, and~~ colo~~u~~r',
  ],
  [
    'numbers at the start of headings and cells, where no list begins',
    '<h2>&nbsp;</h2><h2>1. Names</h2><table border="1"><tr><td>12. May</td><td>- 5 °C</td></tr><tr><td>-</td><td>-</td></tr><tr><td>2.</td><td>* net</td></tr></table>',
    '## 1. Names\n\n| 12. May | - 5 °C |\n| --- | --- |\n| \\- | \\- |\n| 2. | * net |',
  ],
  [
    'a message of several lines',
    '<div style="white-space: break-spaces;">Hook\nStory</div>',
    'Hook↵Story',
  ],
  [
    'a letter whose lines begin with a wide space',
    '<p>　お世話になっております。<br>　シュミットです。</p>',
    '　お世話になっております。↵　シュミットです。',
  ],
  [
    'a file with front matter, sent in a message',
    '<div style="white-space: pre-wrap;">---\nname: plan\nmodel: any\n---\n\nOne\ntwo</div>',
    '---\nname: plan\nmodel: any\n---\n\nOne↵two',
  ],
  [
    'a mail between two lines',
    '<hr><p>Subject: Lunch<br>Dear Ann,</p><hr>',
    '---\n\nSubject: Lunch↵Dear Ann,\n\n---',
  ],
  [
    'a page whose questions, names and commands are buttons',
    '<h3><button>Can I?</button></h3><p>Ask <button>@Tom</button><button>@Ann</button>.</p><div>bash <button>Copy</button><button><svg></svg></button></div><pre>a</pre><p>Or:</p><div>js <button>Copy</button></div><div><pre>b</pre></div>',
    '### Can I?\n\nAsk @Tom @Ann.\n\nbash\n\n```\na\n```\n\nOr:\n\njs\n\n```\nb\n```',
  ],
  [
    'criteria with their ticks, and a table with boxes to select its rows',
    '<div><input type="checkbox" role="button"></div><div><span><input type="checkbox" checked></span><div>CSV</div></div><p><label><input type="checkbox"> Legal</label></p><table border="1"><tr><th>Done</th><th>Key</th></tr><tr><td><input type="checkbox" checked></td><td>A</td></tr></table><table><tr><th><input type="checkbox"></th><th>Key</th></tr><tr><td><input type="checkbox"></td><td>A</td></tr></table>',
    '☑ CSV\n\n☐ Legal\n\n| Done | Key |\n| --- | --- |\n| ☑ | A |\n\n|  | Key |\n| --- | --- |\n|  | A |',
  ],
  ['a picture, of which only the plain text is left', '<img src="data:,x">', 'a chart', 'a chart'],
  [
    'a code editor, whose text is taken as it is',
    '<div style="white-space: pre;"><div># <b>Be</b></div><div>  **kind**</div></div>',
    '# Be\n  **kind**',
    '# Be\n  **kind**',
  ],
]
