import type {
  ModelInfo,
  SDKControlGetUsageResponse,
  SlashCommand,
} from '@anthropic-ai/claude-agent-sdk'
import type { BrowserWorld } from './browser/Pages.ts'
import type { Calendar } from './sources/calendars.ts'
import type { DriveFile } from './sources/drive.ts'
import type { Mailbox } from './sources/mailbox.ts'
import type { Sent } from './sources/outbox.ts'

/** What the files of a world hold, each as `NAME.json`. */
export interface WorldFiles {
  claude: ClaudeWorld
  codex: CodexWorld
  mail: Mailbox[]
  calendar: Calendar[]
  files: DriveFile[]
  browser: BrowserWorld
  /** What the agents have sent. */
  outbox: Sent[]
  orders: Order[]
}

interface ClaudeWorld {
  version: string
  /** Null while nobody is signed in. */
  account: { email: string; organization: string } | null
  /** Raised when a sign-in ends in the browser, also when it was refused. */
  signIns: number
  /** Milliseconds after which a sign-in ends by itself; otherwise a test ends it. */
  signInTakes: number | null
  /**
   * What `mcp list` says of a connector, such as "! Needs authentication". The sources in this world
   * are connected without it.
   */
  connectors: Record<string, string>
  /** Whether the connectors also send mail and change drafts, as only some accounts' do. */
  hasRareTools: boolean
  models: ModelInfo[]
  skills: SlashCommand[]
  usage: Omit<SDKControlGetUsageResponse, 'session' | 'behaviors'> &
    Partial<Pick<SDKControlGetUsageResponse, 'behaviors'>>
  /** Milliseconds between two pieces of a streamed text. */
  pace: number
  /** In letters; null for models that read everything. */
  longestPrompt: number | null
}

export interface CodexWorld {
  version: string
  account: { email: string; planType: string } | null
  signIns: number
  signInTakes: number | null
  models: CodexModel[]
  skills: { name: string; path: string; description: string; enabled: boolean }[]
  /** Apps that don't answer; the sources in this world are connected without it. */
  apps: Record<string, 'disabled' | 'not callable'>
  limits: Record<string, CodexLimit>
  pace: number
  longestPrompt: number | null
}

interface CodexModel {
  id: string
  model: string
  displayName: string
  description: string
  hidden: boolean
  supportedReasoningEfforts: { reasoningEffort: string; description: string }[]
}

interface CodexLimit {
  limitName: string | null
  primary: CodexWindow | null
  secondary: CodexWindow | null
}

interface CodexWindow {
  usedPercent: number
  windowDurationMins: number | null
  /** Seconds since 1970. */
  resetsAt: number | null
}

/**
 * Something out of the ordinary: once, unless `always` is set.
 *
 * `at` is a part of what the agent is about to do, such as "auth status", "get_usage", "turn/start"
 * or "Gmail".
 */
export interface Order {
  at: string
  always?: boolean
  /** Waits so many milliseconds first; Codex does the work at once and only answers late. */
  delay?: number
  /** Never answers, and doesn't end when it is asked to. */
  deaf?: boolean
  /** Writes this in place of its own output; of a protocol's answer, in place of the line. */
  output?: string
  /** Writes `output` again and again. */
  endless?: boolean
  /** Ends with this code; a command after its output, the others at once. */
  exit?: number
  /** Adds so many letters to a tool's result or to an answer of Codex. */
  padding?: number
  /** Gives this as the answer to a request or a tool call. */
  answer?: unknown
  /** Fails a request or a tool call with these words. */
  error?: string
  /** Fails the call of a source's tool, such as 401, 403 or 429. */
  status?: number
  /** In seconds, with a status. */
  retryAfter?: number
  /** The tool does its work before it fails. */
  actsFirst?: boolean
  /** Claude's model reads only so many days of a calendar, and says that it has read them all. */
  days?: number
  /** Leaves so many entries out of the list that a tool gives, the first ones. */
  leavesOut?: number
  /** The same with the last ones, which are a thread's newest messages. */
  leavesOutLast?: number
  /** Gives a page of a list without a way to the next one. */
  hidesNextPage?: true
  /** The model stops after so many calls of tools, whatever is left to do. */
  stopsAfter?: number
  /** The model follows no further pages, and says that it has seen them all. */
  isHasty?: true
}

const resetsAt = (hours: number) => new Date(Date.now() + hours * 3_600_000)

/** What holds where a world says nothing. */
export const ordinaryWorld: WorldFiles = {
  claude: {
    version: '2.1.223',
    account: { email: 'anna.berg@birkholm.example', organization: 'birkholm' },
    signIns: 0,
    signInTakes: null,
    connectors: {},
    hasRareTools: false,
    models: [
      {
        value: 'default',
        resolvedModel: 'claude-opus-4-1',
        displayName: 'Default (recommended)',
        description: 'Most capable for complex work',
        supportsEffort: true,
        supportedEffortLevels: ['low', 'medium', 'high'],
      },
      {
        value: 'haiku',
        resolvedModel: 'claude-haiku-4-5',
        displayName: 'Haiku',
        description: 'Fastest for quick answers',
      },
    ],
    skills: [{ name: 'weekly-report', description: 'Writes the weekly report', argumentHint: '' }],
    usage: {
      subscription_type: 'max',
      rate_limits_available: true,
      rate_limits: {
        five_hour: { utilization: 23, resets_at: resetsAt(3).toISOString() },
        seven_day: { utilization: 41, resets_at: resetsAt(80).toISOString() },
      },
    },
    pace: 0,
    longestPrompt: null,
  },
  codex: {
    version: '0.150.0',
    account: { email: 'anna.berg@birkholm.example', planType: 'plus' },
    signIns: 0,
    signInTakes: null,
    models: [
      {
        id: 'gpt-5.4',
        model: 'gpt-5.4',
        displayName: 'gpt-5.4',
        description: 'For complex work',
        hidden: false,
        supportedReasoningEfforts: ['low', 'medium', 'high'].map((reasoningEffort) => ({
          reasoningEffort,
          description: `Thinks with ${reasoningEffort} effort`,
        })),
      },
      {
        id: 'gpt-5.4-mini',
        model: 'gpt-5.4-mini',
        displayName: 'gpt-5.4-mini',
        description: 'For quick answers',
        hidden: false,
        supportedReasoningEfforts: [],
      },
      {
        id: 'reviewer',
        model: 'reviewer',
        displayName: 'Reviewer',
        description: 'Not for users',
        hidden: true,
        supportedReasoningEfforts: [],
      },
    ],
    skills: [],
    apps: {},
    limits: {
      codex: {
        limitName: null,
        primary: {
          usedPercent: 12,
          windowDurationMins: 300,
          resetsAt: Math.round(resetsAt(3).getTime() / 1000),
        },
        secondary: {
          usedPercent: 30,
          windowDurationMins: 10_080,
          resetsAt: Math.round(resetsAt(80).getTime() / 1000),
        },
      },
    },
    pace: 0,
    longestPrompt: null,
  },
  mail: [
    {
      service: 'gmail',
      address: 'anna.berg@birkholm.example',
      name: 'Anna Berg',
      messages: [
        {
          at: 'today-1 16:20',
          from: 'Ben Ortiz <ben.ortiz@ortiz-architects.example>',
          subject: 'Contract for the new office',
          text: 'Hello Anna, could you sign the contract by Friday? Regards, Ben',
          unread: true,
        },
        { at: 'today-1 17:05', subject: 'Re: Contract for the new office', text: 'I will look.' },
      ],
    },
  ],
  calendar: [
    {
      service: 'google',
      address: 'anna.berg@birkholm.example',
      name: 'Anna Berg',
      events: [
        {
          title: 'Office contract',
          start: 'today 15:00',
          organizer: 'Ben Ortiz <ben.ortiz@ortiz-architects.example>',
          attendees: ['anna.berg@birkholm.example'],
        },
      ],
    },
  ],
  files: [],
  browser: {
    isConnected: true,
    tabs: ['https://news.example/'],
    pages: [
      {
        url: 'https://news.example/',
        title: 'News',
        text: 'Oak prices fall for the third month.',
        elements: [{ label: 'link Contact', leadsTo: 'https://news.example/contact' }],
      },
      {
        url: 'https://news.example/contact',
        title: 'Contact',
        text: 'Write to the editors.',
        elements: [{ label: 'text field Message' }, { label: 'button Send', sends: true }],
      },
    ],
  },
  outbox: [],
  orders: [],
}
