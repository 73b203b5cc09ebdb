/*
 * Checks variables as clients create and change them, along with the answers given for them. The
 * patch is derived from the input schema, so a rule added to a field there holds for both. The
 * types for listing build on the stored variable, adding first its library and then where it is
 * used.
 */
import { z } from 'zod'
import type { Variable } from '../items.ts'
import {
  MAX_VARIABLE_CHOICE_LABEL_LENGTH,
  MAX_VARIABLE_CHOICE_LENGTH,
  MAX_VARIABLE_CHOICES,
} from '../text/choices.ts'
import { isValidVariableName } from '../text/variables.ts'
import type { VariableUsage } from '../text/variableUsage.ts'
import { recordOf } from './record.ts'

const variableNameSchema = z
  .string()
  .refine(isValidVariableName, 'name must not be empty or contain { or }')

/**
 * The messages here and below spell out their numbers, so a change to one of the constants needs a
 * change to its message.
 */
const variableChoicesSchema = z
  .array(z.string().max(MAX_VARIABLE_CHOICE_LENGTH, 'a list value can be at most 500 characters'))
  .max(MAX_VARIABLE_CHOICES, 'a list can hold at most 100 values')

/**
 * Checked apart from the choices: three labels beside two choices pass.
 */
const variableChoiceLabelsSchema = z
  .array(z.string().max(MAX_VARIABLE_CHOICE_LABEL_LENGTH, 'a label can be at most 100 characters'))
  .max(MAX_VARIABLE_CHOICES, 'a list can hold at most 100 labels')

export const VariableInputSchema = z.strictObject({
  name: variableNameSchema,
  value: z.string(),
  description: z.string().optional(),
  runtime: z.boolean().optional(),
  hasDefault: z.boolean().optional(),
  hasChoices: z.boolean().optional(),
  choices: variableChoicesSchema.optional(),
  choiceLabels: variableChoiceLabelsSchema.optional(),
  choicesOnly: z.boolean().optional(),
})
export type VariableInput = z.infer<typeof VariableInputSchema>

/**
 * A patch may leave out `name`, but a name that is sent must still be valid.
 */
export const VariablePatchSchema = VariableInputSchema.partial()
export type VariablePatch = z.infer<typeof VariablePatchSchema>

export type LibraryVariable = Variable & { libraryId: string }
/**
 * `usedBy` is required, so an unused variable carries an empty list.
 */
export type ListedVariable = LibraryVariable & { usedBy: VariableUsage[] }

/** Answers to ask-each-time variables, by variable name. */
export const ResolveValuesSchema = z.strictObject({
  values: recordOf(z.string()).optional(),
  useDefaults: z.boolean().optional(),
})

/** Answers to remember. */
export const RuntimeHistoryInputSchema = z.strictObject({
  entries: z.array(z.strictObject({ name: variableNameSchema, value: z.string() })).max(200),
})
