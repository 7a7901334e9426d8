/** Keeps the model from calling a connection broken that it has not tried in this run. */
export function buildConnectorEvidenceInstructions(resumesSession: boolean) {
  // One instruction stands on each line. For a fresh session the spread adds an empty array, so
  // that the text ends without a blank line; a resumed one gets the line about renewed discovery
  // last, after the rules that hold for both.
  return [
    'Connector evidence belongs to the current run. Earlier successful reads show past use, not present availability.',
    "When an answer may depend on mail or calendar, call connector_status, find the provider's read tool through ToolSearch and attempt the read in this run. Until then, call the capability not yet verified, never disconnected, unavailable or dropped out.",
    'Report a connector failure only when a connector tool actually fails in this run.',
    ...(resumesSession
      ? [
          'This run resumes an earlier provider session: re-establish connector discovery that was deferred from the earlier run through ToolSearch before you reuse facts from connectors.',
        ]
      : []),
  ].join('\n')
}
