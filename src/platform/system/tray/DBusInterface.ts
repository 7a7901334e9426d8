import { interface as dbus } from '@jellybrick/dbus-next'

/** An interface whose members come from `configureMembers`. */
export class DBusInterface extends dbus.Interface {
  constructor(name: string) {
    super(name)
    // The library's constructor hides the configured members behind empty fields of its own.
    delete this.$properties
    delete this.$methods
    delete this.$signals
  }
}
