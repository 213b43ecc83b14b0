// Settings may stand in the file `.env` of the project's folder, one `NAME=value` a line. What is set already goes first.
// Import this before what reads them.
import { existsSync } from 'node:fs'

if (existsSync('.env')) process.loadEnvFile('.env')
