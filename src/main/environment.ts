// Imported before everything else. Some tool's advice may have left this with the person, and with it the program would
// hand passwords to whoever answers in their server's place.
delete process.env.NODE_TLS_REJECT_UNAUTHORIZED;
