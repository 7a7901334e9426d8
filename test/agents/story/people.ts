/**
 * Names the people of the story as `Name <address>`, the form in which mails and events give their
 * senders, organizers and guests.
 */
export const anna = 'Anna Berg <anna.berg@birkholm.example>'
/**
 * Without a name, since `tellStory` uses it as the address of the museum's mailbox and calendar.
 * `boardDinner` spells the same address out, so the two have to change together.
 */
export const museumAddress = 'anna@harbour-museum.example'

/** Those who work with her. */
export const david = 'David Osei <david.osei@birkholm.example>'
export const emma = 'Emma Novak <emma.novak@birkholm.example>'
export const farid = 'Farid Haddad <farid.haddad@birkholm.example>'

export const ben = 'Ben Ortiz <ben@ortiz-architects.example>'
export const clara = 'Clara Lindqvist <clara.lindqvist@sundbank.example>'
export const grete = 'Grete Holm <grete.holm@holm-partner.example>'

/** Customers and suppliers of the ordinary days. */
export const partners = [
  'Hanna Virtanen <hanna.virtanen@lake-hotels.example>',
  'Jonas Weber <j.weber@weber-bars.example>',
  'Lucia Romano <lucia@romano-interiors.example>',
  'Marek Zielinski <marek.zielinski@oakline.example>',
  'Nadia Karim <nadia.karim@karim-textiles.example>',
  'Oskar Lund <oskar.lund@lund-transport.example>',
  'Priya Raman <priya.raman@northlight-offices.example>',
  'Tomás Silva <tomas.silva@silva-varnish.example>',
]
