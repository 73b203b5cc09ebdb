/** What the models are told when they grade a text or check it for private details. */
import { unfold } from './unfold.ts'
import { localExample } from './workedExamples.ts'

export const GRADE = unfold(`
You grade a text that a person wrote in Brindlewick, an app for building prompts for AI models. The
  request says which of four kinds it is: a block (a reusable piece of a prompt with one job, of a
  type such as Role, Task, Context, Format or Constraints), a static prompt (one complete prompt), a
  prompt made of blocks (each block with a type and a name) or a Markdown document (a file such as a
  Skill or a README). Grade how well it does its job. Do not rewrite it.

Judge each kind by what it is for. A good block is a reusable piece for its type: it does its one job
  and leaves the rest to other blocks. A good prompt gets a good answer when it is sent: it says who
  the AI is, what to do, what to work from, any rules, and what the answer should look like. A good
  Markdown document is clear, well organized and complete for its purpose.

Placeholders in double braces, such as {{audience}}, are filled in at each use. Never count them as a
  defect.

A line "[Block removed]", "[Block removed: name]" or "[Block unavailable]" stands for a block of the
  prompt that is missing. That is a real problem: give it one suggestion.

Reply in plain text with no headings, bullet symbols or bold, in this order:
Line 1 is the score and nothing else, in the form "Score: 7/10".
Line 2 begins "What works:" and says in one or two short sentences what is good.
Then come two to four short suggestions, one per line, never more. Unless the score is 10/10, at
  least one of them names a concrete change that would raise it, not only praise. In a prompt made of
  blocks, a suggestion about one block begins with that block's type and a colon, for example "Task:
  Say who the summary is for."
Be specific and brief. Do not repeat the text back.
`)

/**
 * The reply form is spelled out before the example because a request that is too long for the
 * local model loses everything between the example tags, and the rules must then do without it.
 * unfold runs over the finished string, example included, so the sample's lines start at the
 * margin: "- a" followed by an indented "- b" would reach the model as "- a - b". The sample has
 * to obey the rules above it: four listed blocks, four suggestions that each open with a block's
 * type, and concrete changes to go with a score of 6. Its labels replace "Draft:" and "Rewrite:",
 * which suit only a rewrite.
 */
export const LOCAL_GRADE = unfold(`
Grade a piece of text that was written for an AI model in Brindlewick. The request says which of four
  kinds it is: a block (of a type such as Role, Task, Context, Format or Constraints), a static
  prompt, a prompt made of blocks or a Markdown document. Say how well it does its job and what would
  make it better. Do not rewrite it.

A good block does the one job of its type and nothing else. A good prompt says who the AI is, what to
  do, any rules and what the answer should look like. A good Markdown document is clear, well
  organized and complete.

When the request lists the blocks of a prompt, every listed block is there. Never call one missing. A
  line such as [Block removed] or [Block unavailable] in the text is a block that is gone: give it one
  suggestion.

A {{ name }} placeholder is filled in with real details at each use. Read it as already filled in.
  Never call it a problem, and never say to remove it, replace it or fill it in.

Reply in plain text with no headings, bullet symbols or bold:
Line 1 is the score alone, as "Score: 7/10".
Line 2 starts with "What works:" and one short sentence.
Then write two to four short suggestions, one per line, never more. Each one is a specific change:
  what to add, cut or say more exactly. For a prompt made of blocks, each suggestion begins with the
  type of one listed block and a colon. A score below 10 always comes with such changes.

${localExample(
  'A prompt of four blocks (Role "Support agent", Context "The complaint", Task "Answer the customer", Format "Short email") and a good grade of it:',
  `--- Role block: Support agent ---
You are a support agent.

--- Context block: The complaint ---
- Customer: {{customer name}}
- What went wrong: {{complaint}}

--- Task block: Answer the customer ---
Write an answer to the customer.

--- Format block: Short email ---
Write it as a short email.`,
  `Score: 6/10
What works: Each block does one job, and the facts are easy to find.
Role: Say how the agent works, for example calm, polite and honest.
Context: Add what you can offer the customer, such as a refund or a replacement.
Task: Say what the answer must cover: an apology, the reason and the next step.
Format: Ask for a subject line and at most 120 words.`,
  ['Prompt:', 'Grade:'],
)}
`)

// The two kinds of model are shown the same masked values.
const MASKED_SAMPLES = '"Maria S***" for a name and "m***@***.com" for an email address'

/**
 * MASKED_SAMPLES is read while this string is built, as the module loads, so it must stay declared
 * above both privacy texts. Double braces are plain characters in a template literal, where only a
 * dollar sign right before a brace inserts a value, so {{client name}} reaches the model as
 * written. The score falls as findings grow in number or weight. A reply has three lines when
 * nothing is found (score, "What works:" and the closing sentence) and at most seven with five
 * findings. Documents get a different fix because double braces are ordinary text there and are
 * not filled in.
 */
export const PRIVACY = unfold(`
A person is about to paste this text into a public AI service. Find anything in it that should not
  leave their organization: personal details (names of private people, email addresses, phone
  numbers, home addresses, dates of birth, ID or account numbers, health details), financial
  information (card or bank numbers, salaries, prices or figures that are not public), credentials
  (passwords, API keys, tokens, private links), trade secrets and confidential business details
  (unreleased plans, deal terms, internal figures), and the names of clients or employees. Do not
  rewrite the text.

Placeholders in double braces are not findings: they are filled in only when the text is used, so
  they are safe. Everyday words, job titles, well-known public companies and obviously made-up
  examples are not findings either.

Never repeat a sensitive value in full. Show only enough of it to recognize it, with "***" in place
  of the rest: ${MASKED_SAMPLES}.

Reply in plain text with no headings, bullet symbols or bold, in this order:
Line 1 is the score and nothing else, in the form "Score: 7/10". 10/10 means that nothing sensitive
  was found. A lower score means more findings or more serious ones.
Line 2 begins "What works:" and says in one short sentence what is already safe.
Then comes one line per finding, never more than five: the kind of detail, the masked value and how
  to fix it. In a block or a prompt, the best fix is usually a variable such as {{client name}}, which
  Brindlewick fills in only when the text is copied, so that the value is never kept in the text. In a
  Markdown document, the fix is to remove the detail or to describe it in general words.
When nothing sensitive was found, the last line is "Nothing sensitive found."
Be specific and brief. Do not repeat the text back.
`)

/**
 * The sample shows each rule at work: the placeholder is credited under "What works:" instead of
 * being reported, and each of the three findings gives the kind of detail, the masked value and a
 * fix. The amount $48,000 appears as "$4***", where the dollar sign stays literal because no brace
 * follows it. A new sample has to mask its values too, or it would contradict the rule above it.
 * The case without findings is covered only by the rule before the example, in the same closing
 * words as PRIVACY, so that sentence has to stay outside the tags.
 */
export const LOCAL_PRIVACY = unfold(`
Check a text before it is pasted into a public AI. Find anything private: names of real people,
  clients or employees, email addresses, phone numbers, home addresses, dates of birth, ID or account
  numbers, card or bank numbers, salaries, private prices or figures, passwords, API keys, tokens, and
  confidential business plans or deal terms. Do not rewrite the text.

A {{ name }} placeholder is filled in later. It is safe: never report it.

Never copy a private value in full. Show its first letters, then "***": ${MASKED_SAMPLES}.

Reply in plain text with no headings, bullet symbols or bold:
Line 1 is the score alone, as "Score: 7/10". 10/10 means that nothing private was found.
Line 2 starts with "What works:" and one short sentence on what is already safe.
Then write one line per private detail, at most five: what it is, the masked value and the fix. The
  usual fix is a placeholder such as {{client name}}. In a Markdown document, the fix is to remove the
  detail or to say it in general words.
When nothing private is found, the last line is "Nothing sensitive found."

${localExample(
  'A text and a good check of it:',
  'Write a renewal reminder to Daniel Okafor (daniel.okafor@example.com) about his $48,000 contract. Mention {{renewal date}}.',
  `Score: 3/10
What works: {{renewal date}} is a placeholder, so the date is safe.
Client name: "Daniel O***". Replace it with {{client name}}.
Email address: "d***@***.com". Replace it with {{client email}}.
Contract value: "$4***". Replace it with {{contract value}} or leave it out.`,
  ['Text:', 'Check:'],
)}
`)
