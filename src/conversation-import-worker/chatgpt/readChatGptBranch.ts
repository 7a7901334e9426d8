/*
 * Turns the tree of one conversation into the list of messages on its chosen branch. The branch is
 * found by following parents upwards from the current node, then each of its nodes is either
 * turned into a message or ignored. Content that can't be shown as text marks the whole result as
 * limited but doesn't stop the reading.
 */
import { asMap } from '../../shared/asMap.ts'
import type { ExtractedMessage } from '../../shared/conversations/importProtocol.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isForUser } from '../isForUser.ts'
import { plainImportedMessage } from '../plainImportedMessage.ts'
import { readImportTime } from '../readImportTime.ts'
import type { ChatGptConversation } from './chatGptConversations.ts'

type Fields = Record<string, unknown>

const maximumNodes = 50_000

/**
 * The messages that the user last saw. A conversation is a tree, since each edited question and each
 * repeated answer begins a branch.
 */
export function readChatGptBranch({ record, candidate }: ChatGptConversation) {
  const branch = findBranch(record)
  const messages: ExtractedMessage[] = []
  let isLimited = false
  for (const node of branch) {
    const message = asMap(node.message) ?? {}
    const shown = readShownMessage(message)
    // A node without a message, as the root may be, also ends here and counts as ignored.
    if (!shown) continue
    isLimited ||= shown.isLimited
    // A message without a readable time takes that of the conversation's creation.
    const occurredAt = readImportTime(message.create_time, 1000) ?? candidate.createdAt
    messages.push(plainImportedMessage(shown.role, shown.text, occurredAt))
  }
  return {
    messages,
    /** Something other than text was left out. */
    isLimited,
    sourceRecordCount: branch.length,
    ignoredRecordCount: branch.length - messages.length,
    malformedRecordCount: 0,
  }
}

/** From the first node to the last that the user chose. */
function findBranch({ mapping, current_node: currentNode }: Fields) {
  const nodes = asMap(mapping) ?? {}
  const branch: Fields[] = []
  const visited = new Set<string>()
  // Without a current node the end of the branch is certain only if the tree has a single leaf.
  let id: unknown = typeof currentNode === 'string' ? currentNode : onlyLeaf(nodes)
  while (typeof id === 'string') {
    const node = asMap(nodes[id])
    // Refuses a parent that isn't in the mapping, a node met twice, and a branch of more than
    // 50,000 nodes. Without the second check, two nodes naming each other as parent would be
    // followed round until the limit.
    if (!node || visited.has(id) || visited.size === maximumNodes) {
      throw new ProductError(
        'validation-failed',
        'This conversation has an incomplete or invalid branch. Export it again from ChatGPT.',
      )
    }
    visited.add(id)
    branch.push(node)
    // The walk ends at the first parent that isn't a string, such as the null of a root.
    id = node.parent
  }
  // Nodes were gathered from the last to the first, so they are turned round into reading order.
  return branch.reverse()
}

function onlyLeaf(nodes: Fields) {
  // Only the children field counts. If b names a as its parent but neither lists children, both
  // are leaves and the branch stays undecided.
  const leaves = Object.keys(nodes).filter((id) => {
    const children = asMap(nodes[id])?.children
    return !Array.isArray(children) || children.length === 0
  })
  if (leaves.length === 1) return leaves[0]
  throw new ProductError(
    'unsupported',
    'This export does not identify the selected conversation branch. Export it again from ChatGPT.',
  )
}

/** Nothing for what the user never saw as a message, such as a model's thoughts or a tool's answer. */
function readShownMessage(message: Fields) {
  const role = asMap(message.author)?.role
  const metadata = asMap(message.metadata) ?? {}
  const { content_type: type, parts: allParts } = asMap(message.content) ?? {}
  if (role !== 'user' && role !== 'assistant') return undefined
  // The channel may stand on the message or in its metadata, and the message comes first. The
  // recipient matters only for the assistant, whose calls to a tool are addressed to something
  // like 'web'.
  const isHidden =
    metadata.is_visually_hidden_from_conversation === true ||
    type === 'thoughts' ||
    type === 'reasoning_recap' ||
    !isForUser({
      channel: message.channel ?? metadata.channel,
      recipient: role === 'assistant' ? message.recipient : undefined,
    })
  if (isHidden) return undefined

  const isTextual = type === 'text' || type === 'multimodal_text'
  const parts: unknown[] = Array.isArray(allParts) ? allParts : []
  // Parts that aren't strings are dropped here but noticed below by the difference in length: an
  // object and 'Look' give the text 'Look' and a limited message.
  const texts = parts.filter((part) => typeof part === 'string')
  const text = isTextual ? texts.join('\n').trim() : ''
  const { attachments } = metadata
  const hasOther =
    texts.length < parts.length || (Array.isArray(attachments) && attachments.length > 0)
  // Blank text with nothing beside it is no message. With an attachment or another part it is kept
  // and gets the placeholder, so that the gap can be seen.
  if (isTextual && !text && !hasOther) return undefined
  return {
    role,
    text: text || '[Non-text content not included in this import]',
    isLimited: hasOther || !isTextual,
  } as const
}
