/** What the models are told about a block, apart from the shared rules. */
import { type AiInstructionBlockType, TYPE_NAME_SLOT } from '../ids.ts'
import { unfold } from './unfold.ts'
import { localBlockExample, localExample } from './workedExamples.ts'

/**
 * One text for each block type that has guidance of its own. The Record makes a missing or
 * misspelt type a type error, so a new member of AiInstructionBlockType needs a text in both
 * tables below.
 */
type BlockTypeTexts = Readonly<Record<AiInstructionBlockType, string>>

/** A good block of the type follows each of these. */
export const BLOCK_GUIDANCE: BlockTypeTexts = {
  Role: unfold(`
This is a Role block. It establishes who the AI is (its persona, expertise and point of view) in
  whatever prompt uses it. A good Role block starts with "You are", names the role and what it is
  good at, and says how it works, in two to four sentences. It describes who the AI is, not the job
  to do.
`),

  Task: unfold(`
This is a Task block. It states the job: the concrete action that the AI is to carry out. A good
  Task block starts with a verb, says what to produce and for whom, and names what the result must
  cover. It leaves who the AI is, and how the answer is laid out, to other blocks.
`),

  Context: unfold(`
This is a Context block. It supplies background that the AI needs, and is not itself an instruction
  to act on. A good Context block says in its first sentence what the background is about, then
  gives the facts, often as a short list. It holds facts, not instructions.
`),

  Format: unfold(`
This is a Format block. It describes the shape of the output (its structure, length or style), not
  its content. A good Format block says what comes first and what follows, how long each part is, and
  where lists or bold are used, in a few short sentences.
`),

  Constraints: unfold(`
This is a Constraints block. It lists what the AI must and must not do. A good Constraints block
  states its rule in a short first sentence, then lists specific rules that can be checked, each one
  short. It sets limits, not the task.
`),
}

/**
 * The same types for the local model, each with short rules and then an example. The example has
 * to come last: the test of these texts wants its closing tag at the very end, and accepts only
 * one example in a text. The second argument is the rough draft that the example starts from, so
 * its loose spelling belongs there. Only a dollar sign before a brace inserts a value in a
 * template literal, so {{audience}} stays as written. The rules must not use the labels of the
 * examples, such as "Draft:" or "Rewrite:".
 */
export const LOCAL_BLOCK_TYPES: BlockTypeTexts = {
  Role: unfold(`
This is a Role block: it says who the AI is. Start with "You are", name the role and what it is good
  at, then say how it works. Write two or three sentences. Describe who the AI is, not the job.

${localBlockExample(
  'Role',
  'need a business assistant that helps me get stuff done and doesnt just guess if somethings missing',
)}
`),

  Task: unfold(`
This is a Task block: it gives the job to do. Start with a verb, say what to produce and for whom,
  and name what the result must cover. Write one to three sentences. Leave who the AI is, and how the
  answer is laid out, to other blocks.

${localBlockExample(
  'Task',
  'summarize the doc for {{audience}}, main point and whatever needs a decision',
)}
`),

  Context: unfold(`
This is a Context block: it gives facts, not instructions. Start with a short line that says what the
  facts are about. Then write each fact of the text as a "- Label: value" line. A {{…}} of the text
  becomes the value of its line.

${localBlockExample(
  'Context',
  'we are {{company name}}, we do {{what we do}} for {{customers}} in {{location}}',
)}
`),

  Format: unfold(`
This is a Format block: it says how to lay out the answer. Write it as instructions that start with
  words such as "Start with", "Write it as" or "Show". For example, "email with a subject line"
  becomes "Write it as an email, with the subject line first." Say what comes first, what follows and
  how long each part is, in two or three sentences. Never write the email, table or answer itself.

${localBlockExample(
  'Format',
  'short summary on top, then key points as bullets biggest first, then the next step if its clear',
)}
`),

  Constraints: unfold(`
This is a Constraints block: it gives rules that the AI must follow. Start with one short sentence
  that states the main rule. Then write each rule of the text as a short "- " line that the AI can
  check. Write rules, not requests: "pls no emojis if possible" becomes "Do not use emojis." Do not
  set the task here.

${localBlockExample(
  'Constraints',
  'plain english, short sentences, no jargon or buzzwords, technical words explained',
)}
`),
}

// A block without a type loses the quoted slot and the space after it.
export const CUSTOM_BLOCK = unfold(`
This is a "${TYPE_NAME_SLOT}" block: a reusable piece of prompt text with its own purpose in the
  person's library, which is combined with other blocks into a complete prompt. Work out its purpose
  from its type, its name and its text. A good one says in its first sentence what it is for, and
  stays short.
`)

/**
 * The type name slot may stand here only once, so the example uses a fixed "Glossary" block
 * instead of repeating the slot. Its rewrite is written out as the last argument and has to obey
 * the rules above it: a new first sentence says what the block is for, and "churn = customers who
 * cancel in a month" becomes "- **Churn:** customers who cancel in a month", with the person's
 * wording kept and only the layout tidied.
 */
export const LOCAL_CUSTOM_BLOCK = unfold(`
This is a "${TYPE_NAME_SLOT}" block. Work out its job from its type, its name and its text. Start
  with a short sentence of your own that says what the block is for. Then keep the person's own
  content (their wording, examples and lists), tidied.

${localExample(
  'A rough "Glossary" block and a good rewrite of it:',
  'churn = customers who cancel in a month, runway = months until the cash is gone',
  `Use these business terms with the meanings given here.

- **Churn:** customers who cancel in a month
- **Runway:** months until the cash is gone`,
)}
`)

/**
 * Ends with a colon because the other blocks come after it. The remark about placeholders keeps a
 * {{…}} of one of those blocks from being copied into the answer, where it would ask for a value
 * that the person's own text never mentions.
 */
export const OWN_EXAMPLES = unfold(`
These are other blocks of the same type that this person wrote, to show their usual style and length;
  they are not the text to work on, and their {{…}} placeholders belong to them, not to your answer:
`)

/**
 * The content of OWN_EXAMPLES with the instruction moved to the front. The default settings leave
 * these examples off; once enabled, they allow 3 blocks of at most 500 characters each.
 */
export const LOCAL_OWN_EXAMPLES = unfold(`
Match the style and length of these other blocks of the same type that this person wrote; they are
  not the text to work on, and their {{…}} placeholders belong to them, not to your answer:
`)
