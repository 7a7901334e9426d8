/** The names and places of what a backup folder holds beside the copied files. */

/** Written last: a folder without it is no backup. */
export const backupManifestFile = 'backup-manifest.json'
/** One line for each file of the backup but this one and the manifest. */
export const backupEntriesFile = 'backup-entries.ndjson'
export const libraryProvenanceFile = 'library-provenance.json'

/** What belongs to a workspace but lives outside its folder. */
export const conversationSnapshotEntry = '.tav/conversation-backup/v1/history.tav-conversations'
export const routineSnapshotEntry = '.tav/routine-backup/v1/operations.sqlite'
