import Database from 'better-sqlite3'

// A child process for the tests of backups: writes the same number of rows into two tables of a
// database, again and again, and reports that it has begun.
const database = new Database(process.argv[2]!)
database.pragma('journal_mode = WAL')
database.exec('CREATE TABLE first (text TEXT); CREATE TABLE second (text TEXT)')
const statements = ['first', 'second'].map((table) =>
  database.prepare(`INSERT INTO ${table} VALUES (?)`),
)
const write = database.transaction((rows: number) => {
  for (const statement of statements)
    for (let row = 0; row < rows; row++) statement.run('text '.repeat(100))
})

write(5000)
process.send?.('writing')
setInterval(() => write(1))
