/** Remembers the answers of the last round, for work that is mostly the same each time. */
export function createRoundMemory<Answer>() {
  let answers = new Map<string, Answer>()
  let lastAnswers = answers
  return {
    startRound() {
      lastAnswers = answers
      answers = new Map()
    },
    answer<Found extends Answer | null>(question: string, find: () => Found): Answer | Found {
      const answer = answers.get(question) ?? lastAnswers.get(question) ?? find()
      if (answer !== null) answers.set(question, answer)
      return answer
    },
  }
}

const decoder = new TextDecoder()

/** Small numbers as a part of a question. */
export function bytesAsText(bytes: Uint8Array): string {
  return decoder.decode(bytes)
}
