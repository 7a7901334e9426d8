import { config } from 'zod'

// The page may not evaluate texts. The library would try it once, and to tell of the refusal the
// browser reads all of the page's code a second time.
config({ jitless: true })
