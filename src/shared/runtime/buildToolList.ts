import type * as z from 'zod'
import {
  type LocalExecutionEnvironment,
  LocalToolArguments,
  type LocalToolName,
} from '../records/localTools.ts'
import { memoryToolArguments } from '../records/memoryTools.ts'
import {
  BriefingToolArguments,
  ConnectorToolArguments,
  EmailTriageToolArguments,
  TaskToolArguments,
  WorkingPictureToolArguments,
} from '../records/productTools.ts'
import type { RunMode } from '../records/runProfiles.ts'
import {
  connectorToolDescriptions,
  describeBriefingTool,
  describeLocalTool,
  describeMemoryTool,
  describeObligationTools,
  emailTriageToolDescriptions,
  workingPictureToolDescriptions,
} from './toolDescriptions.ts'

/** A tool by which the model uses the product, on whichever runtime it runs. */
export interface ProductTool {
  name: string
  description: string
  input: z.ZodObject
}

/** The product's tools for a run, in the order in which the model is offered them. */
export function buildToolList(
  mode: RunMode = 'interactive',
  localTools: readonly LocalToolName[] = [],
  environment?: LocalExecutionEnvironment,
): ProductTool[] {
  if (mode === 'communication-preview') return []
  const connectorTools = describeEach(
    ConnectorToolArguments,
    (name) => connectorToolDescriptions[name],
  )
  if (mode === 'linkedin-review' || mode === 'linkedin-content-review') return connectorTools

  const offeredLocalTools = localTools.filter(
    (name) => name !== 'file_show' || mode === 'interactive',
  )
  return [
    ...describeEach(memoryToolArguments, describeMemoryTool),
    ...connectorTools,
    ...(mode === 'interactive' ? conversationTools() : []),
    ...offeredLocalTools.map((name) => ({
      name,
      description: describeLocalTool(name, environment),
      input: LocalToolArguments[name],
    })),
  ]
}

/** What only a user who is present can ask for. */
function conversationTools() {
  const taskDescriptions = describeObligationTools()
  return [
    ...describeEach(WorkingPictureToolArguments, (name) => workingPictureToolDescriptions[name]),
    ...describeEach(TaskToolArguments, (name) => taskDescriptions[name]),
    ...describeEach(BriefingToolArguments, describeBriefingTool),
    ...describeEach(EmailTriageToolArguments, (name) => emailTriageToolDescriptions[name]),
  ]
}

function describeEach<Name extends string>(
  inputs: Record<Name, z.ZodObject>,
  describe: (name: Name) => string,
): ProductTool[] {
  const names = Object.keys(inputs) as Name[]
  return names.map((name) => ({
    name,
    description: describe(name),
    // A wrong name dropped in silence would make a call succeed that changes nothing.
    input: inputs[name].strict(),
  }))
}
