// Latin, Greek, Cyrillic and Vietnamese; each file is only read when a text needs it.
import '@fontsource-variable/nunito-sans/wght.css'
import '@fontsource-variable/nunito-sans/wght-italic.css'
import './tokens.css'
import './base.css'
