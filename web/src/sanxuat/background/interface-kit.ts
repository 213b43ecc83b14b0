// Tables, forms, choices, figure cards and small rules of the entry tables, which every tab and the console call by name.
import '#components/tables/data-table'
import '#components/forms/modal-form'
import '#components/fields/select'
import '#components/tables/stats-cards'
import '#sanxuat/crud-service'
import '#sanxuat/entry-rows'
import '#sanxuat/lots/lot-plan'
import '#sanxuat/rolling/trough-choices'
